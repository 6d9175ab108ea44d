import { html, nothing, type TemplateResult } from "lit-html";
import {
  type OpticsDesign,
  type OpticsKind,
  type OpticsMedium,
  type OpticsSource,
  opticsElementLists,
  opticsListOf,
  opticsLists,
} from "../../../../core/src/engines/optics/document.ts";
import type { StudioKey } from "../../../i18n/studioTexts.ts";
import { findElement } from "../../../tools/design/optics/opticsEditModel.ts";
import type { IconDrawing } from "../../../tools/widgets/icons.ts";
import { opticalMaterials } from "../../model/design/optics.ts";
import type { DesignNames } from "../../model/design/profile.ts";
import { firstFreeId } from "../../model/values.ts";
import type { AuthorDesk, AuthorTools } from "../../panels/designPanel.ts";
import {
  byId,
  type CardField,
  Cards,
  editsOf,
  materialName,
  takeOut,
  tidy,
} from "../valueCards.ts";

type BenchCards = Cards<OpticsDesign>;

const icons = {
  source: { d: "M4 8.5h8v7H4ZM12 12h9M15 8l3-2M15 16l3 2" },
  screen: { d: "M18 4v16M3 12h11M10.5 8.5L14 12l-3.5 3.5" },
  block: { d: "M12 3v6.5M12 14.5V21M9 3h6M9 21h6M9 9.5h6M9 14.5h6" },
  medium: { d: "M8 5h8v14H8ZM2.5 9l5.5 2.5l8 1L21.5 15" },
} satisfies Partial<Record<OpticsKind, IconDrawing>>;

/** The author's tools and cards for an optical bench. */
export function author(desk: AuthorDesk<OpticsDesign>): AuthorTools {
  const cards = new Cards(desk);
  return { tools: () => (desk.solution ? nothing : tools(cards)), card: () => cardOf(cards) };
}

function tools(cards: BenchCards) {
  const { design } = cards;
  const { bench, materials = [] } = design;
  const [centre, middle] = [tidy(bench.width / 2), tidy(bench.height / 2)];
  const ids = opticsElementLists.map(list => design[list]);
  const tool = (
    kind: keyof typeof icons,
    key: StudioKey,
    [idPrefix, namePrefix]: readonly [string, string],
    place: object,
  ) => {
    const list = opticsListOf[kind];
    if ((design[list]?.length ?? 0) >= opticsLists[list].most) return nothing;
    const id = firstFreeId(idPrefix, ...ids, cards.desk.model.taken);
    return cards.tool(key, icons[kind], { kind, id }, copy => {
      const thing = { id, nameKey: `${namePrefix}.${id}`, ...place };
      // each kind's fields are those of its list
      (copy as unknown as Record<string, object[]>)[list] = [...(copy[list] ?? []), thing];
    });
  };
  const [material] = materials;
  return html`${tool("source", "k_addSource", ["s", "src"], { type: "ray", x: 5, y: middle, angle: 0 })}
    ${tool("screen", "k_addScreen", ["sc", "screen"], {
      x: tidy(bench.width - 5),
      y: middle,
      angle: 90,
      length: 20,
    })}
    ${tool("block", "k_addBlock", ["bl", "block"], { x: centre, y: middle, angle: 90, length: 10 })}
    ${
      material
        ? tool("medium", "k_addMedium", ["md", "medium"], {
            material: material.id,
            shape: "rect",
            x: tidy(centre - 10),
            y: 0,
            w: 20,
            h: middle,
          })
        : nothing
    }`;
}

/** All numbers that a thing on the bench may have. */
type Measures = Partial<
  Record<
    "x" | "y" | "angle" | "length" | "rays" | "width" | "spread" | "focal" | "gap" | "w" | "h",
    number
  >
>;
type MeasureField = CardField<keyof Measures>;

const place: readonly MeasureField[] = [
  { member: "x", key: "k_x", unit: "cm" },
  { member: "y", key: "k_y", unit: "cm" },
];
const angle: MeasureField = { member: "angle", key: "k_angle", unit: "deg" };
const segment: readonly MeasureField[] = [
  ...place,
  angle,
  { member: "length", key: "k_length", unit: "cm" },
];
const rays: MeasureField = { member: "rays", key: "k_rays", unit: "1", whole: true };

const measuresOf: Readonly<Record<OpticsKind, readonly MeasureField[]>> = {
  source: [...place, angle],
  mirror: segment,
  lens: [...segment, { member: "focal", key: "k_focal", unit: "cm" }],
  block: [...segment, { member: "gap", key: "k_gap", unit: "cm", optional: true }],
  screen: segment,
  medium: [
    ...place,
    { member: "w", key: "k_w", unit: "cm" },
    { member: "h", key: "k_h", unit: "cm" },
    { ...angle, optional: true },
  ],
};
const lightMeasures: Readonly<Record<OpticsSource["type"], readonly MeasureField[]>> = {
  ray: [],
  beam: [rays, { member: "width", key: "k_width", unit: "cm" }],
  point: [rays, { member: "spread", key: "k_spread", unit: "deg" }],
};

function cardOf(cards: BenchCards): TemplateResult | null {
  const { design, desk } = cards;
  const { kind = "", id = "" } = desk.selected ?? {};
  const thing = findElement(design, kind, id);
  if (!thing) return null;
  const list = opticsListOf[kind as OpticsKind];
  const measures = [
    // a polygon has corners instead
    ...("points" in thing ? [] : measuresOf[kind as OpticsKind]),
    ...("type" in thing ? lightMeasures[thing.type] : []),
  ];
  const find = (copy: OpticsDesign) => findElement(copy, kind, id);
  return cards.card(
    html`${"type" in thing ? lightChoice(cards, thing) : nothing}
      ${"material" in thing ? materialChoice(cards, thing) : nothing}
      ${cards.numbers(thing as Measures, find as (copy: OpticsDesign) => Measures, measures)}`,
    kind === "source" && design.sources.length === 1
      ? nothing
      : cards.remove("k_remove", copy => {
          takeOut(copy as unknown as Record<string, { id: string }[]>, list, byId(id));
          copy.sources ??= [];
        }),
  );
}

const lightChoice = (cards: BenchCards, { id, type }: OpticsSource) =>
  cards.choice(
    "k_sourceType",
    "type",
    type,
    (["ray", "beam", "point"] as const).map(value => ({ value, text: cards.text(`k_${value}`) })),
    editsOf((copy: OpticsDesign) => copy.sources.find(byId(id)))(
      (source, chosen: OpticsSource["type"]) => {
        source.type = chosen;
        delete source.width;
        delete source.spread;
        if (chosen === "ray") delete source.rays;
        else source.rays ??= 5;
        if (chosen === "beam") source.width = 10;
        if (chosen === "point") source.spread = 30;
      },
    ),
  );

export const materialRows = (
  words: Pick<AuthorDesk, "lang" | "text">,
  design: Readonly<OpticsDesign>,
  names?: DesignNames,
) =>
  (design.materials ?? []).map(({ id }) => ({
    value: id,
    text: materialName(opticalMaterials, id, words, design, names),
  }));

const materialChoice = (cards: BenchCards, { id, material }: OpticsMedium) =>
  cards.choice(
    "k_material",
    "material",
    material,
    materialRows(cards.desk, cards.design, cards.desk.lesson.names),
    editsOf((copy: OpticsDesign) => copy.media?.find(byId(id)))((medium, chosen: string) => {
      medium.material = chosen;
    }),
  );

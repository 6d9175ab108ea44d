import { html, nothing, type TemplateResult } from "lit-html";
import {
  ambient,
  type ThermalBody,
  type ThermalDesign,
  type ThermalHeater,
  type ThermalLink,
  type ThermalSensor,
  thermalLimits,
  thermalLists,
} from "../../../../core/src/engines/thermal/document.ts";
import type { DesignNames } from "../../model/design/profile.ts";
import { thermalMaterials } from "../../model/design/thermal.ts";
import { firstFreeId } from "../../model/values.ts";
import type { AuthorDesk, AuthorTools } from "../../panels/designPanel.ts";
import {
  byId,
  Cards,
  cardPart,
  checkRow,
  editsOf,
  materialName,
  takeOut,
  tidy,
} from "../valueCards.ts";

type HeatCards = Cards<ThermalDesign>;

const bodyIcon = { d: "M4 7h11v11H4ZM19 3v6M16 6h6" };

/** The author's tools and cards for a heat network. */
export function author(desk: AuthorDesk<ThermalDesign>): AuthorTools {
  const cards = new Cards(desk);
  return { tools: () => (desk.solution ? nothing : bodyTool(cards)), card: () => cardOf(cards) };
}

const free = ({ design, desk }: HeatCards, prefix: string): string => {
  const { bodies, links, heaters, sensors } = design;
  return firstFreeId(prefix, bodies, links, heaters, sensors, desk.model.taken);
};

function bodyTool(cards: HeatCards) {
  const { bodies, materials, ambient: air } = cards.design;
  const [material] = materials;
  if (!material || bodies.length >= thermalLists.bodies.most) return nothing;
  const id = free(cards, "b");
  return cards.tool("k_addBody", bodyIcon, { kind: "body", id }, copy => {
    copy.bodies.push({
      id,
      nameKey: `body.${id}`,
      material: material.id,
      mass: 0.5,
      initial: air?.temperature ?? 20,
      x: tidy(Math.max(...bodies.map(({ x }) => x)) + 2.5),
      y: bodies[0]?.y ?? 5,
    });
  });
}

function cardOf(cards: HeatCards): TemplateResult | null {
  const { design, desk } = cards;
  const { kind, id = "" } = desk.selected ?? {};
  const drawn = <Thing extends { id: string }>(
    list: readonly Thing[] | undefined,
    card: (cards: HeatCards, thing: Thing) => TemplateResult,
  ) => {
    const thing = list?.find(byId(id));
    return thing ? card(cards, thing) : null;
  };
  if (kind === "body") return drawn(design.bodies, bodyCard);
  if (kind === "link") return drawn(design.links, linkCard);
  if (kind === "heater") return drawn(design.heaters, heaterCard);
  if (kind === "sensor") return drawn(design.sensors, sensorCard);
  return kind === ambient && design.ambient ? surroundingsCard(cards, design.ambient) : null;
}

const surroundingsCard = (cards: HeatCards, air: { temperature: number }) =>
  cards.card(
    cards.numbers(air, copy => copy.ambient, [
      { member: "temperature", key: "k_temperature", unit: "degC", role: "ambient" },
    ]),
  );

export const materialRows = (
  words: Pick<AuthorDesk, "lang" | "text">,
  design: Readonly<ThermalDesign>,
  names?: DesignNames,
) =>
  design.materials.map(({ id }) => ({
    value: id,
    text: materialName(thermalMaterials, id, words, design, names),
  }));

function bodyCard(cards: HeatCards, body: ThermalBody): TemplateResult {
  const { id, material, fixed = false } = body;
  const { bodies, heaters = [], sensors = [] } = cards.design;
  const find = (copy: ThermalDesign) => copy.bodies.find(byId(id));
  const edit = editsOf(find);
  const sitsHere = (fitting: { body: string }) => fitting.body === id;
  const hold = edit((body, on: boolean) => {
    if (on) body.fixed = true;
    else delete body.fixed;
    if (on) delete body.mass;
    else body.mass = 0.5;
  });
  const [heater, sensor] = [free(cards, "h"), free(cards, "t")];
  return cards.card(
    html`${cards.choice(
      "k_material",
      "material",
      material,
      materialRows(cards.desk, cards.design, cards.desk.lesson.names),
      edit((body, value: string) => {
        body.material = value;
      }),
    )}
      ${cards.numbers(body, find, [
        ...(fixed ? [] : [{ member: "mass", key: "k_mass", unit: "kg" } as const]),
        { member: "initial", key: fixed ? "k_heldTemp" : "k_startTemp", unit: "degC" },
      ])}
      ${checkRow(
        cards.check("k_held", "fixed", fixed, (copy, on) => {
          hold(copy, on);
          // a heater can't warm what keeps its temperature
          if (on) takeOut(copy, "heaters", sitsHere);
        }),
      )}`,
    html`${
      fixed || heaters.some(sitsHere)
        ? nothing
        : cards.adder("k_addHeater", "addHeater", { kind: "heater", id: heater }, copy => {
            copy.heaters = [...(copy.heaters ?? []), { id: heater, body: id, power: 10 }];
          })
    }${
      sensors.some(sitsHere)
        ? nothing
        : cards.adder("k_addSensor", "addSensor", { kind: "sensor", id: sensor }, copy => {
            copy.sensors = [...(copy.sensors ?? []), { id: sensor, body: id }];
          })
    }${
      bodies.length < 2
        ? nothing
        : cards.remove("k_removeBody", copy => {
            copy.bodies = copy.bodies.filter(body => body.id !== id);
            copy.links = copy.links.filter(({ a, b }) => a !== id && b !== id);
            takeOut(copy, "heaters", sitsHere);
            takeOut(copy, "sensors", sitsHere);
          })
    }`,
  );
}

/** In a solution a layer is one that learners can have. */
function newLayer({ desk }: HeatCards, first: string): { material: string; thickness: number } {
  const { materials = [], thicknesses = [] } = desk.main
    ? {}
    : (desk.model.options as { materials?: string[]; thicknesses?: number[] });
  return { material: materials[0] ?? first, thickness: thicknesses[0] ?? 10 };
}

function linkCard(cards: HeatCards, link: ThermalLink): TemplateResult {
  const { id, film, layers = [] } = link;
  const find = (copy: ThermalDesign) => copy.links.find(byId(id));
  const edit = editsOf(find);
  const materials = materialRows(cards.desk, cards.design, cards.desk.lesson.names);
  const [first] = materials;
  return cards.card(
    html`${cards.numbers(link, find, [{ member: "area", key: "k_area", unit: "m^2" }])}
      ${
        film === undefined
          ? nothing
          : cards.numbers(link, find, [{ member: "film", key: "k_film", unit: "W/(m^2*K)" }])
      }
      ${checkRow(
        cards.check(
          "k_surface",
          "hasFilm",
          film !== undefined,
          edit((link, on: boolean) => {
            if (on) link.film = 10;
            else delete link.film;
          }),
        ),
      )}
      ${layers.map((layer, i) => {
        const findLayer = (copy: ThermalDesign) => find(copy)?.layers?.[i];
        return cardPart(
          cards.text("k_layer", { n: i + 1 }),
          html`${cards.choice(
            "k_material",
            `layer${i}_material`,
            layer.material,
            materials,
            editsOf(findLayer)((layer, material: string) => {
              layer.material = material;
            }),
          )}
          ${cards.numbers(layer, findLayer, [
            { member: "thickness", key: "k_thickness", unit: "mm", role: `layer${i}_thickness` },
          ])}
          ${cards.remove(
            "k_removeLayer",
            edit(link => takeOut(link, "layers", one => one === link.layers?.[i])),
            `layer${i}_remove`,
          )}`,
        );
      })}`,
    html`${
      layers.length < thermalLimits.layers && first
        ? cards.button(
            "k_addLayer",
            "addLayer",
            edit(link => {
              link.layers = [...(link.layers ?? []), newLayer(cards, first.value)];
            }),
          )
        : nothing
    }${cards.remove("k_removeLink", copy => {
      copy.links = copy.links.filter(link => link.id !== id);
    })}`,
  );
}

function heaterCard(cards: HeatCards, heater: ThermalHeater): TemplateResult {
  const { id } = heater;
  return cards.card(
    cards.numbers(heater, copy => copy.heaters?.find(byId(id)), [
      { member: "power", key: "k_power", unit: "W" },
      { member: "from", key: "k_from", unit: "s", optional: true },
      { member: "until", key: "k_until", unit: "s", optional: true },
    ]),
    cards.remove("k_removeHeater", copy => takeOut(copy, "heaters", byId(id))),
  );
}

function sensorCard(cards: HeatCards, sensor: ThermalSensor): TemplateResult {
  const { id } = sensor;
  return cards.card(
    cards.numbers(sensor, copy => copy.sensors?.find(byId(id)), [
      { member: "threshold", key: "k_threshold", unit: "degC", optional: true },
    ]),
    cards.remove("k_removeSensor", copy => takeOut(copy, "sensors", byId(id))),
  );
}

import {
  type OpticsDesign,
  type OpticsKind,
  opticsKinds,
} from "../../../../core/src/engines/optics/document.ts";
import type { OpticsReason } from "../../../../core/src/engines/optics/refusals.ts";
import { type LessonPack, packText } from "../../../../core/src/lesson/pack.ts";
import { type LabKey, labText } from "../../../i18n/labTexts.ts";
import type { Selection } from "../kindEditModel.ts";
import { reasonWriter } from "../reasons.ts";
import { rounded, wordValue } from "../words.ts";
import { findElement, type OpticsEditModel } from "./opticsEditModel.ts";

export const degrees = (angle: number): string => `${rounded(angle, 1)}°`;

/** Returns the key of the hint on how a thing is moved and turned, or that it can't be. */
export function hintKey(ed: OpticsEditModel, { kind, id }: Selection): LabKey {
  const turns = ed.canTurn(kind, id);
  if (ed.canMove(id)) return turns ? "op_dragTurn" : "op_drag";
  return turns ? "op_turnOnly" : "op_stays";
}

export const opticsReasons = reasonWriter<OpticsReason>({
  offBench: "opr_bench",
  outsideArea: "opr_area",
  twoMaterials: "opr_overlap",
  fixed: "opr_fixed",
  maxMirrors: "opr_mirrors",
  maxLenses: "opr_lenses",
});

/** The word for each kind of thing. */
export const opticsWords: Readonly<Record<OpticsKind, LabKey>> = {
  source: "op_source",
  mirror: "op_mirror",
  lens: "op_lens",
  block: "op_block",
  screen: "op_screen",
  medium: "op_medium",
};

export type OpticsNamer = (kind: OpticsKind, id: string) => string;

/** Returns the lesson's name for a thing. A medium without one has the name of its material. */
export function givenName(
  pack: LessonPack,
  design: OpticsDesign,
  lang: string,
  kind: string,
  id: string,
): string | undefined {
  const element = findElement(design, kind, id);
  const material = element && "material" in element ? element.material : undefined;
  const nameKey = element?.nameKey ?? design.materials?.find(one => one.id === material)?.nameKey;
  return nameKey === undefined ? undefined : packText(pack, nameKey, lang);
}

/** Returns a function that names the things of the present bench in the present language. */
export function opticsObjectNamer(
  pack: LessonPack,
  design: () => OpticsDesign,
  lang: () => string,
): OpticsNamer {
  return (kind, id) =>
    givenName(pack, design(), lang(), kind, id) ??
    labText(lang(), "op_named", { kind: labText(lang(), opticsWords[kind]), id: id.toUpperCase() });
}

const totals: ReadonlyMap<string, LabKey> = new Map([
  ["rays", "dv_op_rays"],
  ["rays_lost", "dv_op_lost"],
  ["rays_absorbed", "dv_op_absorbed"],
  ["rays_limited", "dv_op_limited"],
  ["tir_count", "dv_op_tir_all"],
]);

/** Returns the name of a value of the optics engine. */
export function opticsValueLabel(
  key: string,
  lang: string,
  design: OpticsDesign,
  name: OpticsNamer,
): string {
  const total = totals.get(key);
  if (total !== undefined) return labText(lang, total);
  const of = (kind: OpticsKind, textKey: string) => ({
    key: `dv_op_${textKey}`,
    param: "name",
    name: (id: string) => name(kind, id),
  });
  const surface = (textKey: string) => ({
    ...of("medium", textKey),
    name: (id: string) => {
      const kind = opticsKinds.find(one => findElement(design, one, id));
      return name(kind ?? "medium", id);
    },
  });
  return wordValue(
    key,
    lang,
    new Map([
      ["hits", of("screen", "hits")],
      ["hit", of("screen", "hit")],
      ["spot_center", of("screen", "spot")],
      ["spot_width", of("screen", "width")],
      ["hit_angle", of("screen", "hitAngle")],
      ["incidence", surface("incidence")],
      ["outgoing", surface("outgoing")],
      ["events", surface("events")],
      ["deflection", of("lens", "deflection")],
      ["tir", of("medium", "tir")],
      ["critical_angle", of("medium", "critical")],
      ["path_length", of("source", "path")],
      ["exit_angle", of("source", "exit")],
      ["end_x", of("source", "endX")],
      ["end_y", of("source", "endY")],
      ["focus_x", of("source", "focusX")],
      ["focus_y", of("source", "focusY")],
      ["focus_spread", of("source", "spread")],
    ]),
  );
}

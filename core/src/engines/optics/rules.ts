/*
 * Supplies the laboratory with its rules for optics designs: units for fields and measured values,
 * and the check of a learner's edit against the lesson and the task. opticsRules bundles these
 * with the schema, editing and validation from other modules. An edit goes through
 * opticsEditProblems, which looks at the frozen members, sends each element list through
 * listProblems, and then applies the limits that span a list or the working area. listProblems in
 * turn hands each surviving element to elementProblems. Problems are collected rather than thrown,
 * so one edit can yield several.
 */
import { notOffered, refusal } from "../../protocol/refusal.ts";
import { findValueUnit, unitTable, valuesByList } from "../designChecks.ts";
import type { DesignKindRules, DesignValueInfo } from "../designKind.ts";
import { frozenLists } from "../designLists.ts";
import {
  byId,
  changedMembers,
  frozenMemberProblems,
  insideArea,
  memberProblem,
  offers,
} from "../editRules.ts";
import {
  type OpticsDesign,
  type OpticsElementList,
  type OpticsLens,
  type OpticsMedium,
  type OpticsPolygon,
  type OpticsSegment,
  opticsDefinitions,
  opticsElementLists,
  opticsLists,
} from "./document.ts";
import { type OpticsEditorOptions, opticsEditing } from "./editing.ts";
import type { OpticsRefusal } from "./refusals.ts";
import { validateOpticsDesign } from "./validate.ts";

/**
 * Units go by field name alone, so a name must mean the same unit in whichever element it appears.
 */
const fieldUnits = unitTable({
  x: "cm",
  y: "cm",
  w: "cm",
  h: "cm",
  width: "cm",
  height: "cm",
  length: "cm",
  gap: "cm",
  focal: "cm",
  angle: "deg",
  spread: "deg",
  n: "1",
});

/** How the laboratory handles designs of the kind `optics`. */
export const opticsRules: DesignKindRules<OpticsDesign, OpticsEditorOptions> = {
  engine: "vornalis.optics",
  value: opticsValueUnit,
  schema: opticsDefinitions,
  editing: opticsEditing,
  editProblems: opticsEditProblems,
  validate: validateOpticsDesign,
  solvable: validateOpticsDesign,
  fieldUnit: key => fieldUnits.get(key) ?? null,
};

/**
 * These keys and those in elementUnits have to match the names that opticsValues writes; a value
 * added there needs its unit here.
 */
const totals = unitTable({
  rays: "1",
  rays_lost: "1",
  rays_absorbed: "1",
  rays_limited: "1",
  tir_count: "1",
});
const atSurfaces = { incidence: "deg", outgoing: "deg", events: "1" };

/** The values that are measured at each thing of a list. */
const elementUnits: Readonly<Record<OpticsElementList, ReadonlyMap<string, string>>> = {
  sources: unitTable({
    path_length: "cm",
    end_x: "cm",
    end_y: "cm",
    focus_x: "cm",
    focus_y: "cm",
    focus_spread: "cm",
    exit_angle: "deg",
  }),
  mirrors: unitTable(atSurfaces),
  lenses: unitTable({ ...atSurfaces, deflection: "deg" }),
  blocks: unitTable({}),
  screens: unitTable({
    hits: "1",
    hit: "1",
    spot_center: "cm",
    spot_width: "cm",
    hit_angle: "deg",
  }),
  media: unitTable({ ...atSurfaces, tir: "1", critical_angle: "deg" }),
};

/**
 * A function declaration, so opticsRules can refer to it above; the unit tables are read only when
 * it is called.
 */
function opticsValueUnit(design: OpticsDesign, key: string): DesignValueInfo | null {
  return findValueUnit(key, totals, valuesByList(design, elementUnits));
}

function opticsEditProblems(
  lesson: OpticsDesign,
  edited: OpticsDesign,
  task: OpticsEditorOptions,
): OpticsRefusal[] {
  const problems: OpticsRefusal[] = [
    ...frozenMemberProblems(lesson, edited, [
      ...(["kind", "schemaVersion", "bench"] as const),
      ...frozenLists(opticsLists),
    ]),
    ...opticsElementLists.flatMap(list => listProblems(list, lesson, edited, task)),
  ];
  const { mirrors = [], lenses = [] } = edited;
  // The lesson's own mirrors count too: with a maximum of 3 and 2 in the lesson, one can be added.
  // Without a task maximum the general list limit applies.
  if (mirrors.length > (task.maxMirrors ?? opticsLists.mirrors.most)) {
    problems.push(refusal("more mirrors than the task allows", "maxMirrors"));
  }
  if (lenses.length > (task.maxLenses ?? opticsLists.lenses.most)) {
    problems.push(refusal("more lenses than the task allows", "maxLenses"));
  }
  const { area } = task;
  if (area) {
    const originals = byId([...(lesson.mirrors ?? []), ...(lesson.lenses ?? [])]);
    for (const { id, x, y } of [...mirrors, ...lenses]) {
      const original = originals.get(id);
      // A new element has no original and so never counts as staying. One that the lesson placed
      // outside the area may remain there, but once moved it must land inside.
      const stays = original?.x === x && original.y === y;
      if (!stays && !insideArea(area, x, y))
        problems.push(refusal(`'${id}' is outside the working area`, "outsideArea"));
    }
  }
  return problems;
}

/** Any element, with the members that the rules compare. */
type AnyElement = { id: string } & Partial<
  Pick<OpticsSegment, "x" | "y" | "angle"> &
    Pick<OpticsLens, "focal"> &
    Pick<OpticsMedium, "material"> &
    Pick<OpticsPolygon, "points">
>;

function listProblems(
  list: OpticsElementList,
  lesson: OpticsDesign,
  edited: OpticsDesign,
  task: OpticsEditorOptions,
): OpticsRefusal[] {
  const allowed = new Set(task.operations);
  const problems: OpticsRefusal[] = [];
  const originals = byId<AnyElement>(lesson[list]);
  const kept = byId<AnyElement>(edited[list]);
  // Sources, blocks, screens and media can never be removed, whatever operations the task allows.
  const removable = (list === "mirrors" || list === "lenses") && allowed.has("delete");

  for (const id of originals.keys()) {
    if (!kept.has(id) && !(removable && !task.fixed?.includes(id))) {
      problems.push(refusal(`'${id}' cannot be removed`, "fixed"));
    }
  }
  for (const [id, original] of originals) {
    const element = kept.get(id);
    if (element) problems.push(...elementProblems(original, element, task));
  }

  const addable =
    (list === "mirrors" && allowed.has("add_mirror")) ||
    (list === "lenses" && allowed.has("add_lens"));
  for (const id of kept.keys()) {
    if (!originals.has(id) && !addable)
      problems.push(notOffered(`adding ${list} is not part of this task`));
  }
  // Without permission to add, the loop above has already refused each new element, so checking
  // its measures would only report it twice.
  if (!addable) return problems;
  for (const { id, length } of list === "mirrors" ? (edited.mirrors ?? []) : []) {
    // Only new mirrors are held to the offered lengths; those of the lesson may have others.
    if (!originals.has(id) && !offers(task.mirrorLengths, length)) {
      problems.push(notOffered(`mirror '${id}' has a length the task does not offer`));
    }
  }
  for (const { id, focal, length } of list === "lenses" ? (edited.lenses ?? []) : []) {
    const offered = offers(task.focals, focal) && offers(task.lensLengths, length);
    if (!originals.has(id) && !offered)
      problems.push(notOffered(`lens '${id}' is not one the task offers`));
  }
  return problems;
}

/** A fixed element keeps its place and direction, though not its material or focal length. */
function elementProblems(
  original: AnyElement,
  kept: AnyElement,
  task: OpticsEditorOptions,
): OpticsRefusal[] {
  const { id } = original;
  const allowed = new Set(task.operations);
  const fixed = task.fixed?.includes(id) ?? false;
  const problems: OpticsRefusal[] = [];
  // Each check below takes its members out of this set, and whatever is left at the end is refused
  // by name.
  const changed = new Set(changedMembers(original, kept));
  // All three deletions must run. Joined with ||, a change of both x and y would stop after x, and
  // y would be left to be reported again at the end.
  const moved = [changed.delete("x"), changed.delete("y"), changed.delete("points")];
  if (moved.includes(true) && (fixed || !allowed.has("move"))) {
    problems.push(refusal(`'${id}' cannot be moved`, "fixed"));
  }
  // The deletion comes first so that it happens even when turning is allowed; otherwise a
  // permitted angle would remain in the set and be refused below.
  if (changed.delete("angle") && (fixed || !allowed.has("rotate"))) {
    problems.push(refusal(`'${id}' cannot be turned`, "fixed"));
  }
  // A task without a list of materials offers none, so a change of material is then refused even
  // if the operation is allowed.
  const materialOffered = task.materials?.some(material => material === kept.material);
  if (changed.delete("material") && !(allowed.has("material") && materialOffered)) {
    problems.push(notOffered(`'${id}': this material is not offered`));
  }
  if (changed.delete("focal") && !(allowed.has("focal") && offers(task.focals, kept.focal))) {
    problems.push(notOffered(`'${id}': this focal length is not offered`));
  }
  // Members with no rule of their own, such as a changed length, end up here.
  return [...problems, ...[...changed].map(name => memberProblem(name, `'${id}'`))];
}

/*
 * Ties the thermal kind into the laboratory: units for reported values and for fields, validation,
 * and the judgement of a learner's edit against the lesson. A value key is looked up among the
 * totals, then among the values of each list and of the things that fulfil a condition. An edit is
 * first checked for frozen members, then list by list, with elements matched by id. Each element's
 * rule starts from the set of its changed members, deletes those it judges itself and hands the
 * rest to `otherChanges`, which refuses them. A member without a rule of its own is therefore
 * locked.
 */
import { notOffered, refusal } from "../../protocol/refusal.ts";
import { findValueUnit, unitTable, valuesByList } from "../designChecks.ts";
import type { DesignKindRules, DesignValueInfo } from "../designKind.ts";
import { frozenLists } from "../designLists.ts";
import { byId, changedMembers, frozenMemberProblems, memberProblem, offers } from "../editRules.ts";
import {
  type ThermalBody,
  type ThermalDesign,
  type ThermalHeater,
  type ThermalLayer,
  type ThermalLink,
  type ThermalSensor,
  type ThermalThingList,
  thermalDefinitions,
  thermalLimits,
  thermalLists,
  thermalThingLists,
} from "./document.ts";
import { type ThermalEditorOptions, type ThermalOperation, thermalEditing } from "./editing.ts";
import type { ThermalRefusal } from "./refusals.ts";
import { thermalSteadyBodies } from "./steadyBodies.ts";
import { validateThermalDesign } from "./validate.ts";

/**
 * The key is the bare member name, so a name must mean the same unit wherever it occurs:
 * `temperature` serves the surroundings and every other place. Thickness is in mm while areas are
 * in m^2, so a layer of 100 counts as 0.1 m in a resistance.
 */
const fieldUnits = unitTable({
  temperature: "degC",
  initial: "degC",
  threshold: "degC",
  mass: "kg",
  area: "m^2",
  thickness: "mm",
  power: "W",
  from: "s",
  until: "s",
  conductivity: "W/(m*K)",
  density: "kg/m^3",
  specificHeat: "J/(kg*K)",
  film: "W/(m^2*K)",
  x: "1",
  y: "1",
});

/** How the laboratory handles designs of the kind `thermal`. */
export const thermalRules: DesignKindRules<ThermalDesign, ThermalEditorOptions> = {
  engine: "vornalis.thermal",
  value: thermalValueUnit,
  schema: thermalDefinitions,
  editing: thermalEditing,
  editProblems: thermalEditProblems,
  validate: validateThermalDesign,
  solvable: validateThermalDesign,
  fieldUnit: key => fieldUnits.get(key) ?? null,
};

/**
 * These keys stand alone, as in `heat_loss`; the tables below belong to keys that also name a
 * thing, as in `temperature:cup`.
 */
const totals = unitTable({
  time: "s",
  total_mass: "kg",
  max_temperature: "degC",
  min_temperature: "degC",
  heat_loss: "W",
  energy_heaters: "J",
  energy_stored: "J",
  energy_out: "J",
  energy_error: "J",
});
/** The values that are measured at each thing of a list. */
const thingUnits: Readonly<Record<ThermalThingList, ReadonlyMap<string, string>>> = {
  bodies: unitTable({
    temperature: "degC",
    max_temperature: "degC",
    min_temperature: "degC",
  }),
  links: unitTable({ heat_flow: "W", heat: "J", resistance: "K/W", conductance: "W/K" }),
  heaters: unitTable({ power: "W", energy: "J" }),
  sensors: unitTable({ reading: "degC" }),
};
/**
 * This table and the next three hold values that only some bodies or sensors have, so each is
 * paired with a test of the id in `thermalValueUnit`.
 */
const freeBodyUnits = unitTable({ capacity: "J/K", net_heat: "W" });
const linkedBodyUnits = unitTable({ time_constant: "s" });
const steadyBodyUnits = unitTable({ steady_temperature: "degC" });
const thresholdUnits = unitTable({ reached: "s" });

/**
 * The conditions must match what the engine reports: a value added there needs its unit and
 * condition here too, or the lookup will not know its key.
 */
function thermalValueUnit(design: ThermalDesign, key: string): DesignValueInfo | null {
  const { bodies, links, sensors = [] } = design;
  // An id that names no body gives false as well, so links, heaters and sensors do not pass as
  // free bodies.
  const isFree = (id: string) => bodies.some(body => body.id === id && !body.fixed);
  return findValueUnit(key, totals, [
    ...valuesByList(design, thingUnits),
    { units: freeBodyUnits, applyTo: isFree },
    {
      units: linkedBodyUnits,
      // A free body without links has no time constant. Two free bodies linked only to each other
      // have one, yet no steady temperature, which is why the next entry has its own test.
      applyTo: id => isFree(id) && links.some(({ a, b }) => a === id || b === id),
    },
    { units: steadyBodyUnits, applyTo: id => thermalSteadyBodies(design).has(id) },
    {
      units: thresholdUnits,
      // Compared with undefined because a threshold of 0 degC is a real one and would fail a plain
      // truth test.
      applyTo: id => sensors.some(sensor => sensor.id === id && sensor.threshold !== undefined),
    },
  ]);
}

/**
 * Collects all problems instead of stopping at the first, so a learner sees them together: frozen
 * members first, then the lists in the order of `thermalThingLists`.
 */
function thermalEditProblems(
  lesson: ThermalDesign,
  edited: ThermalDesign,
  task: ThermalEditorOptions,
): ThermalRefusal[] {
  const allowed = new Set(task.operations);
  return [
    ...frozenMemberProblems(lesson, edited, [
      ...(["kind", "schemaVersion"] as const),
      ...frozenLists(thermalLists),
      "ambient",
    ]),
    ...thermalThingLists.flatMap(list => editRules[list](lesson, edited, task, allowed)),
  ];
}

/** What the lesson's task says to changes in each list that learners may change at all. */
const editRules: Readonly<
  Record<
    ThermalThingList,
    (
      lesson: ThermalDesign,
      edited: ThermalDesign,
      task: ThermalEditorOptions,
      allowed: Operations,
    ) => ThermalRefusal[]
  >
> = {
  // The rest parameter carries the task and the allowed operations together, and is spread again
  // into the rule for a single element.
  bodies: (lesson, edited, ...task) =>
    keptElements("bodies", lesson.bodies, edited.bodies, (body, kept) =>
      bodyProblems(body, kept, ...task),
    ),
  links: (lesson, edited, ...task) => linkProblems(lesson.links, edited.links, ...task),
  heaters: (lesson, edited, ...task) =>
    keptElements("heaters", lesson.heaters, edited.heaters, (heater, kept) =>
      heaterProblems(heater, kept, ...task),
    ),
  sensors: (lesson, edited, _, allowed) =>
    keptElements("sensors", lesson.sensors, edited.sensors, (sensor, kept) =>
      sensorProblems(sensor, kept, allowed),
    ),
};

type Operations = ReadonlySet<ThermalOperation>;

/** Compares the elements of a list in which learners may not add or remove any. */
function keptElements<T extends { id: string }>(
  name: string,
  lesson: T[] = [],
  edited: T[] = [],
  compare: (original: T, kept: T) => ThermalRefusal[],
): ThermalRefusal[] {
  // Ids decide, not positions, so a mere change of order is no problem here. With cup and lid in
  // the lesson and only cup in the edit, the sizes 2 and 1 differ: one refusal covers the list,
  // cup is still compared and lid is skipped. A list that is left out counts as empty.
  const kept = byId(edited);
  const sameIds = kept.size === lesson.length && lesson.every(({ id }) => kept.has(id));
  return [
    ...(sameIds
      ? []
      : [refusal(`${name} cannot be added or removed in the editor`, "fixedThings")]),
    ...lesson.flatMap(original => {
      const element = kept.get(original.id);
      return element ? compare(original, element) : [];
    }),
  ];
}

function bodyProblems(
  body: ThermalBody,
  kept: ThermalBody,
  task: ThermalEditorOptions,
  allowed: Operations,
): ThermalRefusal[] {
  const subject = `body '${body.id}'`;
  const problems: ThermalRefusal[] = [];
  // `delete` on this set answers whether the member had changed and also marks it as judged. It
  // has to stand first in each condition below, or a short circuit would leave the member for
  // `otherChanges` to refuse.
  const changed = new Set(changedMembers(body, kept));
  const materialOffered = allowed.has("material") && task.materials?.includes(kept.material);
  if (changed.delete("material") && !materialOffered) {
    problems.push(notOffered(`${subject}: this material change is not allowed`));
  }
  if (changed.delete("mass") && !(allowed.has("mass") && offers(task.masses, kept.mass))) {
    problems.push(notOffered(`${subject}: this mass is not offered`));
  }
  // Both deletes run before the test. Joined by `||`, a change of x would leave y in the set, and
  // one diagonal move would be refused twice.
  const movedAlong = [changed.delete("x"), changed.delete("y")];
  if (movedAlong.includes(true) && !allowed.has("move")) {
    problems.push(refusal(`${subject} cannot be moved`, "fixedThings"));
  }
  return [...problems, ...otherChanges(subject, changed)];
}

/** Whether a task offers every one of a heat path's layers. */
export function offersLayers(
  { materials, thicknesses }: ThermalEditorOptions,
  layers: readonly ThermalLayer[] = [],
): boolean {
  // A link without layers passes, as nothing in it needs offering. A task without a list of
  // materials offers no layer at all.
  return layers.every(
    ({ material, thickness }) => materials?.includes(material) && offers(thicknesses, thickness),
  );
}

/**
 * Goes through the lesson's links for removals and changes, then through the added ones, and last
 * checks the counts over the whole edit.
 */
function linkProblems(
  lesson: ThermalLink[],
  edited: ThermalLink[],
  task: ThermalEditorOptions,
  allowed: Operations,
): ThermalRefusal[] {
  const problems: ThermalRefusal[] = [];
  const editedLinks = byId(edited);
  for (const link of lesson) {
    const subject = `link '${link.id}'`;
    const kept = editedLinks.get(link.id);
    const locked = task.lockedLinks?.includes(link.id) ?? false;
    // A lock outweighs the task's operations: a locked link can be neither removed nor changed
    // even where the operation is allowed.
    const may = (operation: ThermalOperation) => allowed.has(operation) && !locked;
    if (!kept) {
      if (!may("delete")) problems.push(refusal(`${subject} cannot be removed`, "fixedLink"));
      continue;
    }
    const changed = new Set(changedMembers(link, kept));
    const endsChanged = [changed.delete("a"), changed.delete("b")];
    if (endsChanged.includes(true))
      problems.push(refusal(`${subject} keeps its two ends`, "fixedLink"));
    if (changed.delete("area") && !(may("area") && offers(task.areas, kept.area))) {
      problems.push(notOffered(`${subject}: this area is not offered`));
    }
    // Taking the film away needs no offer, but it still needs the `film` operation.
    const filmOffered = kept.film === undefined || offers(task.films, kept.film);
    if (changed.delete("film") && !(may("film") && filmOffered)) {
      problems.push(notOffered(`${subject}: this surface is not offered`));
    }
    const sameCount = (link.layers ?? []).length === (kept.layers ?? []).length;
    // Changing a material or thickness must keep the number of layers; adding or removing one
    // takes the `layers` operation. With only `thickness` allowed and 20 mm offered, one layer may
    // go from 10 to 20 mm, but a second layer of 20 mm is refused.
    const layersAllowed = may("layers") || (sameCount && (may("material") || may("thickness")));
    if (changed.delete("layers") && !(layersAllowed && offersLayers(task, kept.layers))) {
      problems.push(notOffered(`${subject}: this change of its layers is not allowed`));
    }
    problems.push(...otherChanges(subject, changed));
  }

  const lessonLinks = byId(lesson);
  for (const link of edited) {
    if (lessonLinks.has(link.id)) continue;
    // Without the `link` operation one refusal per added link is enough, so its parts are not
    // examined.
    if (!allowed.has("link")) {
      problems.push(notOffered("adding links is not part of this task"));
      continue;
    }
    const subject = `link '${link.id}'`;
    // An added link needs only the `link` operation, but its layers, area and film must all come
    // from the task's lists.
    if (!offersLayers(task, link.layers))
      problems.push(notOffered(`${subject} uses a layer the task does not offer`));
    if (!offers(task.areas, link.area)) {
      problems.push(notOffered(`${subject} has an area the task does not offer`));
    }
    if (link.film !== undefined && !offers(task.films, link.film)) {
      problems.push(notOffered(`${subject} has a surface the task does not offer`));
    }
  }

  // The lesson's own links count too: with two of them and a limit of three, a learner can add
  // one. Without a limit in the task the general one for the kind applies.
  if (edited.length > (task.maxLinks ?? thermalLists.links.most)) {
    problems.push(refusal("more links than the task allows", "maxLinks"));
  }
  const mostLayers = task.maxLayers ?? thermalLimits.layers;
  if (edited.some(({ layers = [] }) => layers.length > mostLayers)) {
    problems.push(refusal("more layers than the task allows", "maxLayers"));
  }
  return problems;
}

function heaterProblems(
  heater: ThermalHeater,
  kept: ThermalHeater,
  task: ThermalEditorOptions,
  allowed: Operations,
): ThermalRefusal[] {
  const subject = `heater '${heater.id}'`;
  // Only the power has a rule. A heater that is put on another body or switched at other times
  // falls through to `otherChanges`.
  const changed = new Set(changedMembers(heater, kept));
  const powerAllowed = allowed.has("power") && offers(task.powers, kept.power);
  const refused = changed.delete("power") && !powerAllowed;
  return [
    ...(refused ? [notOffered(`${subject}: this power is not offered`)] : []),
    ...otherChanges(subject, changed),
  ];
}

function sensorProblems(
  sensor: ThermalSensor,
  kept: ThermalSensor,
  allowed: Operations,
): ThermalRefusal[] {
  const subject = `sensor '${sensor.id}'`;
  const changed = new Set(changedMembers(sensor, kept));
  // Moving a sensor depends on the operation alone; the task lists no bodies to choose from here.
  const refused = changed.delete("body") && !allowed.has("sensor");
  return [
    ...(refused ? [refusal(`${subject} cannot be moved in this task`, "fixedThings")] : []),
    ...otherChanges(subject, changed),
  ];
}

function otherChanges(subject: string, members: ReadonlySet<string>): ThermalRefusal[] {
  return [...members].map(name => memberProblem(name, subject));
}

/*
 * Tells the laboratory how to check, label and edit truss designs, through one exported rules
 * object. Questions about units are answered from constant tables. Edits are judged by comparing
 * the lesson's design with the learner's, list by list, under the options of the task. The edit
 * and reference checks go on after a problem and gather them all, while validation and the trial
 * analysis stop by throwing.
 */
import { notOffered, refusal } from "../../protocol/refusal.ts";
import { findValueUnit, unitTable, valuesByList } from "../designChecks.ts";
import type { DesignKindRules, DesignValueInfo, ProblemReport } from "../designKind.ts";
import { fromEachThing, frozenLists } from "../designLists.ts";
import { byId, frozenMemberProblems, insideArea, offersWithin1e9 } from "../editRules.ts";
import { analyzeTruss } from "./analysis.ts";
import {
  type StructureDesign,
  structureDefinitions,
  structureLists,
  type TrussList,
} from "./document.ts";
import { type StructureEditorOptions, structureEditing } from "./editing.ts";
import type { StructureRefusal } from "./refusals.ts";
import { validateStructureDesign } from "./validate.ts";

/**
 * Values of the design as a whole, asked for by bare name. A value that the engine newly reports
 * needs an entry here or in `thingUnits`, or its unit is unknown.
 */
const wholeUnits = unitTable({
  node_count: "1",
  member_count: "1",
  mass: "kg",
  max_displacement: "mm",
  max_tension: "N",
  max_compression: "N",
  max_stress: "MPa",
  safety_factor: "1",
  yield_factor: "1",
  buckling_factor: "1",
  failed_members: "1",
  zero_force_members: "1",
  equilibrium_error: "N",
  total_length: "m",
});

/** The lists for whose things the engine reports values. */
type MeasuredList = Exclude<TrussList, "supports" | "loads">;
/**
 * Values of a single thing, asked for as name and id: `dx:top` is in mm if a node `top` exists,
 * but `dx:base` has no unit when `base` is a member.
 */
const thingUnits: Readonly<Record<MeasuredList, ReadonlyMap<string, string>>> = {
  nodes: unitTable({
    displacement: "mm",
    dx: "mm",
    dy: "mm",
    reaction_x: "N",
    reaction_y: "N",
  }),
  members: unitTable({
    force: "N",
    stress: "MPa",
    strain: "1",
    utilization: "1",
    elongation: "mm",
    length: "m",
  }),
};

const fieldUnits = unitTable({
  x: "m",
  y: "m",
  fx: "N",
  fy: "N",
  area: "mm^2",
  E: "GPa",
  density: "kg/m^3",
  yield: "MPa",
  gravity: "m/s^2",
});

/** How the laboratory handles designs of the kind `structure`. */
export const structureRules: DesignKindRules<StructureDesign, StructureEditorOptions> = {
  engine: "vornalis.structures",
  value: structureValueUnit,
  schema: structureDefinitions,
  editing: structureEditing,
  checkReferences: checkStructureReferences,
  editProblems: structureEditProblems,
  validate: validateStructureDesign,
  // Runs the whole analysis and drops its result, since only the throw matters: a design can be
  // valid and still be a mechanism. It validates first, so it can be called alone.
  solvable(design) {
    validateStructureDesign(design);
    analyzeTruss(design);
  },
  fieldUnit: key => fieldUnits.get(key) ?? null,
};

function structureValueUnit(design: StructureDesign, key: string): DesignValueInfo | null {
  return findValueUnit(key, wholeUnits, valuesByList(design, thingUnits));
}

/**
 * An empty result means that the edit is allowed. Problems come in a fixed order: the frozen
 * members first, then nodes, members, supports and loads.
 */
function structureEditProblems(
  lesson: StructureDesign,
  edited: StructureDesign,
  task: StructureEditorOptions,
): StructureRefusal[] {
  return [
    ...frozenMemberProblems(lesson, edited, [
      "kind",
      "schemaVersion",
      ...frozenLists(structureLists),
      "selfWeight",
      "gravity",
    ]),
    ...Object.values(editRules).flatMap(rule => rule(lesson, edited, task)),
  ];
}

/** What the lesson's task says to changes in each list that learners may change at all. */
const editRules: Readonly<
  Record<
    TrussList,
    (
      lesson: StructureDesign,
      edited: StructureDesign,
      task: StructureEditorOptions,
    ) => StructureRefusal[]
  >
> = {
  // Matches nodes by id, so a node whose id changed counts as one removed and one added, and needs
  // both permissions.
  nodes(lesson, edited, task) {
    const problems: StructureRefusal[] = [];
    const allowed = new Set(task.operations);
    const [lessonNodes, editedNodes] = [byId(lesson.nodes), byId(edited.nodes)];
    for (const { id, x, y } of lesson.nodes) {
      const kept = editedNodes.get(id);
      const fixed = task.fixedNodes?.includes(id) ?? false;
      if (kept) {
        // Compared exactly, without tolerance: the slightest shift is a move.
        const moved = kept.x !== x || kept.y !== y;
        if (moved && (fixed || !allowed.has("move_node"))) {
          problems.push(refusal(`node '${id}' cannot be moved`, { reason: "fixedNode", node: id }));
        }
      } else if (fixed || !allowed.has("delete")) {
        problems.push(refusal(`node '${id}' cannot be removed`, { reason: "fixedNode", node: id }));
      }
    }
    const newNodes = edited.nodes.filter(node => !lessonNodes.has(node.id));
    if (newNodes.length > 0 && !allowed.has("add_node")) {
      problems.push(refusal("adding nodes is not part of this task", "noNewNodes"));
    }
    for (const { id, x, y } of newNodes) {
      if (task.area && !insideArea(task.area, x, y)) {
        problems.push(
          refusal(`node '${id}' is outside the building area`, { reason: "outsideArea", node: id }),
        );
      }
    }
    // The limit counts the lesson's own nodes too. With three in the lesson and `maxNodes` 3, the
    // first added node is already one too many.
    if (edited.nodes.length > (task.maxNodes ?? structureLists.nodes.most)) {
      problems.push(refusal("more nodes than the task allows", "maxNodes"));
    }
    return problems;
  },
  members(lesson, edited, task) {
    const problems: StructureRefusal[] = [];
    const allowed = new Set(task.operations);
    const [lessonMembers, editedMembers] = [byId(lesson.members), byId(edited.members)];
    // Without a list in the task, the lesson's own materials are on offer. An empty list is
    // different: it offers none.
    const offeredMaterials = new Set(task.materials ?? lesson.materials.map(({ id }) => id));
    for (const { id, a, b, material, area } of lesson.members) {
      const kept = editedMembers.get(id);
      if (!kept) {
        if (!allowed.has("delete"))
          problems.push(refusal(`member '${id}' cannot be removed`, "fixedMember"));
        continue;
      }
      // A bar has no direction, so swapping `a` and `b` leaves it the same bar.
      const sameEnds = (kept.a === a && kept.b === b) || (kept.a === b && kept.b === a);
      if (!sameEnds) problems.push(refusal(`member '${id}' keeps its nodes`, "fixedMember"));
      // The operation and the offer must both allow a change. A material left as it was passes
      // even if the task does not offer it.
      const materialAllowed = allowed.has("material") && offeredMaterials.has(kept.material);
      if (kept.material !== material && !materialAllowed) {
        problems.push(notOffered(`member '${id}': this material change is not allowed`));
      }
      const areaAllowed = allowed.has("area") && offersWithin1e9(task.areas, kept.area);
      if (kept.area !== area && !areaAllowed) {
        problems.push(notOffered(`member '${id}': this area change is not allowed`));
      }
    }
    for (const { id, material, area } of edited.members) {
      if (lessonMembers.has(id)) continue;
      // Reported once for each added member, so two new bars give two equal messages.
      if (!allowed.has("add_member"))
        problems.push(notOffered("adding members is not part of this task"));
      if (!offeredMaterials.has(material)) {
        problems.push(notOffered(`member '${id}' uses a material the task does not offer`));
      }
      // A missing or empty list of areas leaves the area of a new member free.
      if (task.areas?.length && !offersWithin1e9(task.areas, area)) {
        problems.push(notOffered(`member '${id}' has an area the task does not offer`));
      }
    }
    if (edited.members.length > (task.maxMembers ?? structureLists.members.most)) {
      problems.push(refusal("more members than the task allows", "maxMembers"));
    }
    return problems;
  },
  supports(lesson, edited, task) {
    const keys = ({ supports }: StructureDesign) =>
      supports.map(({ node, type }) => `${node} ${type}`);
    if (sameItems(keys(lesson), keys(edited))) return [];
    // Looks at all supports after the edit, not just the changed ones, so one kept support of a
    // type not offered refuses the edit. Without `supportTypes`, only removing all supports can
    // pass.
    const offered = edited.supports.every(({ type }) => task.supportTypes?.includes(type));
    if (task.operations.includes("support") && offered) return [];
    return [refusal("supports cannot be changed this way in this task", "fixedSupports")];
  },
  loads(lesson, edited, task) {
    const keys = ({ loads }: StructureDesign) =>
      loads.map(({ node, fx, fy }) => `${node} ${fx} ${fy}`);
    if (sameItems(keys(lesson), keys(edited))) return [];
    // Both components must match the same offered load. If (0, -1200) and (500, 0) are offered,
    // (500, -1200) is not. The node is free, so an offered load may hang anywhere.
    const offered = edited.loads.every(({ fx, fy }) =>
      task.loads?.some(load => offersWithin1e9([load.fx], fx) && offersWithin1e9([load.fy], fy)),
    );
    if (task.operations.includes("load") && offered) return [];
    return [refusal("loads cannot be changed this way in this task", "fixedLoads")];
  },
};

/** Whether two lists hold the same items, whatever their order. */
function sameItems(a: string[], b: string[]): boolean {
  // Sorting works in place, which is harmless because the callers pass freshly mapped arrays.
  // Repeated items count: one load is not the same as that load twice.
  return a.sort().join("\n") === b.sort().join("\n");
}

/**
 * Reports unknown references one after another instead of throwing at the first, so a member with
 * two wrong ends and a wrong material gives three reports.
 */
function checkStructureReferences(design: StructureDesign, report: ProblemReport): void {
  const nodes = byId(design.nodes);
  const materials = byId(design.materials);
  const checkNode = (id: string, place: string) => {
    if (!nodes.has(id)) report("REF_UNKNOWN", `node '${id}' does not exist`, `/${place}`);
  };
  const atNode = ({ node }: { node: string }, place: string) => checkNode(node, `${place}/node`);
  const nothing = () => {};
  fromEachThing<StructureDesign, void>(design, {
    materials: nothing,
    nodes: nothing,
    members({ a, b, material }, place) {
      checkNode(a, `${place}/a`);
      checkNode(b, `${place}/b`);
      if (!materials.has(material)) {
        const message = `material '${material}' does not exist`;
        report("REF_UNKNOWN", message, `/${place}/material`);
      }
    },
    supports: atNode,
    loads: atNode,
  });
}

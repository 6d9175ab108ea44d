import { notOffered, refusal } from "../../protocol/refusal.ts";
import { findValueUnit, hasId, unitTable } from "../designChecks.ts";
import type { DesignKindRules, DesignValueInfo, ProblemReport } from "../designKind.ts";
import { byId, frozenMemberProblems, insideArea, offersWithin1e9 } from "../editRules.ts";
import { analyzeTruss } from "./analysis.ts";
import { type StructureDesign, structureDefinitions, structureLimits } from "./document.ts";
import { type StructureEditorOptions, structureEditing } from "./editing.ts";
import type { StructureRefusal } from "./refusals.ts";
import { validateStructureDesign } from "./validate.ts";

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
const nodeUnits = unitTable({
  displacement: "mm",
  dx: "mm",
  dy: "mm",
  reaction_x: "N",
  reaction_y: "N",
});
const memberUnits = unitTable({
  force: "N",
  stress: "MPa",
  strain: "1",
  utilization: "1",
  elongation: "mm",
  length: "m",
});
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
  solvable(design) {
    validateStructureDesign(design);
    analyzeTruss(design);
  },
  fieldUnit: key => fieldUnits.get(key) ?? null,
};

function structureValueUnit(design: StructureDesign, key: string): DesignValueInfo | null {
  return findValueUnit(key, wholeUnits, [
    { units: nodeUnits, applyTo: id => hasId(design.nodes, id) },
    { units: memberUnits, applyTo: id => hasId(design.members, id) },
  ]);
}

function structureEditProblems(
  lesson: StructureDesign,
  edited: StructureDesign,
  task: StructureEditorOptions,
): StructureRefusal[] {
  const problems: StructureRefusal[] = frozenMemberProblems(lesson, edited, [
    "kind",
    "schemaVersion",
    "materials",
    "selfWeight",
    "gravity",
  ]);
  const allowed = new Set(task.operations);
  const [lessonNodes, editedNodes] = [byId(lesson.nodes), byId(edited.nodes)];
  const [lessonMembers, editedMembers] = [byId(lesson.members), byId(edited.members)];

  for (const { id, x, y } of lesson.nodes) {
    const kept = editedNodes.get(id);
    const fixed = task.fixedNodes?.includes(id) ?? false;
    if (kept) {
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
  if (edited.nodes.length > (task.maxNodes ?? structureLimits.nodes)) {
    problems.push(refusal("more nodes than the task allows", "maxNodes"));
  }

  const offeredMaterials = new Set(task.materials ?? lesson.materials.map(({ id }) => id));
  for (const member of lesson.members) {
    const { id, a, b, material, area } = member;
    const kept = editedMembers.get(id);
    if (!kept) {
      if (!allowed.has("delete"))
        problems.push(refusal(`member '${id}' cannot be removed`, "fixedMember"));
      continue;
    }
    const sameEnds = (kept.a === a && kept.b === b) || (kept.a === b && kept.b === a);
    if (!sameEnds) problems.push(refusal(`member '${id}' keeps its nodes`, "fixedMember"));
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
    if (!allowed.has("add_member"))
      problems.push(notOffered("adding members is not part of this task"));
    if (!offeredMaterials.has(material)) {
      problems.push(notOffered(`member '${id}' uses a material the task does not offer`));
    }
    if (task.areas?.length && !offersWithin1e9(task.areas, area)) {
      problems.push(notOffered(`member '${id}' has an area the task does not offer`));
    }
  }
  if (edited.members.length > (task.maxMembers ?? structureLimits.members)) {
    problems.push(refusal("more members than the task allows", "maxMembers"));
  }

  const supportsOffered = edited.supports.every(({ type }) => task.supportTypes?.includes(type));
  const supportKeys = (design: StructureDesign) =>
    design.supports.map(({ node, type }) => `${node} ${type}`);
  if (!sameItems(supportKeys(lesson), supportKeys(edited))) {
    if (!allowed.has("support") || !supportsOffered) {
      problems.push(refusal("supports cannot be changed this way in this task", "fixedSupports"));
    }
  }
  const loadsOffered = edited.loads.every(({ fx, fy }) =>
    task.loads?.some(load => offersWithin1e9([load.fx], fx) && offersWithin1e9([load.fy], fy)),
  );
  const loadKeys = (design: StructureDesign) =>
    design.loads.map(({ node, fx, fy }) => `${node} ${fx} ${fy}`);
  if (!sameItems(loadKeys(lesson), loadKeys(edited))) {
    if (!allowed.has("load") || !loadsOffered) {
      problems.push(refusal("loads cannot be changed this way in this task", "fixedLoads"));
    }
  }
  return problems;
}

/** Whether two lists hold the same items, whatever their order. */
function sameItems(a: string[], b: string[]): boolean {
  return a.sort().join("\n") === b.sort().join("\n");
}

function checkStructureReferences(design: StructureDesign, report: ProblemReport): void {
  const nodes = new Set(design.nodes.map(({ id }) => id));
  const materials = new Set(design.materials.map(({ id }) => id));
  const checkNode = (id: string, where: string) => {
    if (!nodes.has(id)) report("REF_UNKNOWN", `node '${id}' does not exist`, where);
  };
  design.members.forEach(({ a, b, material }, i) => {
    const where = `/members/${i}`;
    checkNode(a, `${where}/a`);
    checkNode(b, `${where}/b`);
    if (!materials.has(material)) {
      const message = `material '${material}' does not exist`;
      report("REF_UNKNOWN", message, `${where}/material`);
    }
  });
  for (const list of ["supports", "loads"] as const) {
    design[list].forEach(({ node }, i) => {
      checkNode(node, `/${list}/${i}/node`);
    });
  }
}

import { requireAtMost, requireList, takeId } from "../designChecks.ts";
import { isPositive } from "../designEngine.ts";
import { byId } from "../editRules.ts";
import { type StructureDesign, structureLimits } from "./document.ts";
import { refuseStructure } from "./refusals.ts";

const farthest = 1000; // metres from the origin, along each axis
const shortestMember = 1e-9; // metres

/** Throws an `EngineError` for the first fault in a design without parameter references. */
export function validateStructureDesign(design: StructureDesign): void {
  if (design?.kind !== "structure") {
    refuseStructure("the design is not a structure", "kind");
  }
  for (const list of ["materials", "nodes", "members", "supports", "loads"] as const) {
    requireList(design[list], list);
    requireAtMost(structureLimits[list], design[list].length, list);
  }
  const { gravity } = design;
  if (gravity !== undefined && !(Number.isFinite(gravity) && gravity >= 0)) {
    refuseStructure("gravity must be a number >= 0", "gravity", { reason: "atLeast", lowest: 0 });
  }

  const materials = new Set<string>();
  design.materials.forEach((material, i) => {
    const place = `materials/${i}`;
    takeId(materials, material, "material ids must be unique", place);
    if (![material.E, material.density, material.yield].every(isPositive)) {
      refuseStructure(
        `material '${material.id}' needs positive E, density and yield`,
        place,
        "positive",
      );
    }
  });

  const nodeIds = new Set<string>();
  design.nodes.forEach((node, i) => {
    const place = `nodes/${i}`;
    takeId(nodeIds, node, "node ids must be unique", place);
    if (!Number.isFinite(node.x) || !Number.isFinite(node.y)) {
      refuseStructure(`node '${node.id}' needs finite x and y`, place);
    }
    if (Math.max(Math.abs(node.x), Math.abs(node.y)) > farthest) {
      refuseStructure(
        `node '${node.id}' is more than ${farthest} m away`,
        place,
        { reason: "outsideArea", node: node.id },
        "limit_exceeded",
      );
    }
  });

  const nodes = byId(design.nodes);
  const members = new Set<string>();
  const joined = new Set<string>();
  design.members.forEach((member, i) => {
    const place = `members/${i}`;
    takeId(members, member, "member ids must be unique", place);
    const { id, a, b, material, area } = member;
    const [start, end] = [nodes.get(a), nodes.get(b)];
    if (!start || !end || a === b) {
      refuseStructure(
        `member '${id}' must join two different existing nodes`,
        place,
        a === b ? "noLength" : "missing",
      );
    }
    if (!materials.has(material)) {
      refuseStructure(
        `member '${id}': material '${material}' does not exist`,
        `${place}/material`,
        "missing",
      );
    }
    if (!isPositive(area))
      refuseStructure(`member '${id}' needs a positive area`, `${place}/area`, "positive");
    if (Math.hypot(end.x - start.x, end.y - start.y) < shortestMember) {
      refuseStructure(`member '${id}' has zero length`, place, "noLength");
    }
    const ends = [a, b].sort().join(" ");
    if (joined.has(ends))
      refuseStructure(`two members join nodes '${a}' and '${b}'`, place, {
        reason: "joinedTwice",
        a,
        b,
      });
    joined.add(ends);
  });

  const supported = new Set<string>();
  design.supports.forEach((support, i) => {
    const { node, type } = support ?? {};
    const place = `supports/${i}`;
    if (!nodes.has(node))
      refuseStructure(`a support names node '${node}' that does not exist`, place, "missing");
    if (supported.has(node)) refuseStructure(`node '${node}' has two supports`, place);
    supported.add(node);
    if (!["pin", "roller", "guide"].includes(type)) {
      refuseStructure("a support is a pin, a roller or a guide", `${place}/type`);
    }
  });

  design.loads.forEach((load, i) => {
    const { node, fx, fy } = load ?? {};
    const place = `loads/${i}`;
    if (!nodes.has(node))
      refuseStructure(`a load names node '${node}' that does not exist`, place, "missing");
    if (!Number.isFinite(fx) || !Number.isFinite(fy)) {
      refuseStructure("a load needs finite fx and fy (N)", place);
    }
  });
}

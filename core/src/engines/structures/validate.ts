import { takeId } from "../designChecks.ts";
import { isPositive } from "../designEngine.ts";
import { fromEachThing, requireDesignLists } from "../designLists.ts";
import { type StructureDesign, type StructureNode, structureLists } from "./document.ts";
import { refuseStructure } from "./refusals.ts";

const farthest = 1000; // metres from the origin, along each axis
const shortestMember = 1e-9; // metres

/** Throws an `EngineError` for the first fault in a design without parameter references. */
export function validateStructureDesign(design: StructureDesign): void {
  if (design?.kind !== "structure") {
    refuseStructure("the design is not a structure", "kind");
  }
  requireDesignLists(design, structureLists);
  const { gravity } = design;
  if (gravity !== undefined && !(Number.isFinite(gravity) && gravity >= 0)) {
    refuseStructure("gravity must be a number >= 0", "gravity", { reason: "atLeast", lowest: 0 });
  }

  const materials = new Set<string>();
  const nodeIds = new Set<string>();
  const nodes = new Map<string, StructureNode>();
  const members = new Set<string>();
  const joined = new Set<string>();
  const supported = new Set<string>();
  fromEachThing<StructureDesign, void>(design, {
    materials(material, place) {
      takeId(materials, material, "material ids must be unique", place);
      if (![material.E, material.density, material.yield].every(isPositive)) {
        refuseStructure(
          `material '${material.id}' needs positive E, density and yield`,
          place,
          "positive",
        );
      }
    },
    nodes(node, place) {
      takeId(nodeIds, node, "node ids must be unique", place);
      const { id, x, y } = node;
      if (!Number.isFinite(x) || !Number.isFinite(y)) {
        refuseStructure(`node '${id}' needs finite x and y`, place);
      }
      if (Math.max(Math.abs(x), Math.abs(y)) > farthest) {
        refuseStructure(
          `node '${id}' is more than ${farthest} m away`,
          place,
          { reason: "outsideArea", node: id },
          "limit_exceeded",
        );
      }
      nodes.set(id, node);
    },
    members(member, place) {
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
      if (joined.has(ends)) {
        const why = { reason: "joinedTwice", a, b } as const;
        refuseStructure(`two members join nodes '${a}' and '${b}'`, place, why);
      }
      joined.add(ends);
    },
    supports(support, place) {
      const { node, type } = support ?? {};
      if (!nodes.has(node))
        refuseStructure(`a support names node '${node}' that does not exist`, place, "missing");
      if (supported.has(node)) refuseStructure(`node '${node}' has two supports`, place);
      supported.add(node);
      if (!["pin", "roller", "guide"].includes(type)) {
        refuseStructure("a support is a pin, a roller or a guide", `${place}/type`);
      }
    },
    loads(load, place) {
      const { node, fx, fy } = load ?? {};
      if (!nodes.has(node))
        refuseStructure(`a load names node '${node}' that does not exist`, place, "missing");
      if (!Number.isFinite(fx) || !Number.isFinite(fy)) {
        refuseStructure("a load needs finite fx and fy (N)", place);
      }
    },
  });
}

/*
 * Checks the scene document of a pack: ids, references between its parts, units and ranges of
 * bound fields, and agreement with the manifest. Each check takes the review, reads the pack from
 * it and adds the problems it finds, going on after the first. Where references matter, it first
 * collects the known ids into a set and then looks each reference up. The checks pass nothing to
 * one another, so none relies on another having run. The triangle count serves the resource totals
 * instead of a check.
 */
import { isParamRef } from "../../documents/common.ts";
import type { SceneBody, SceneVisual } from "../../documents/scene.ts";
import type { LessonPack } from "../../lesson/pack.ts";
import { logicSignalExists } from "../../run/logicSignals.ts";
import { idsOf, isUnit, type PackReview } from "./review.ts";

/**
 * The upper bound of ranges that are open at the top. Messages show it as "inf".
 */
const inf = Number.POSITIVE_INFINITY;

/** The number of triangles with which the 3D view draws each primitive. */
const primitiveTriangles = { box: 12, plane: 2, sphere: 960, cylinder: 128, capsule: 1024 };

/**
 * A model that is missing from the assets, or has no triangle count, adds 0 here. An undeclared
 * asset is reported by `checkVisuals`.
 */
export function visualTriangles({ geometry }: SceneVisual, assets: LessonPack["assets"]): number {
  return geometry.kind === "primitive"
    ? primitiveTriangles[geometry.shape.type]
    : (assets.get(geometry.asset)?.triangles ?? 0);
}

/** Lessons without physics, such as circuits, may omit these parts from format 0.3 on. */
export function checkSceneParts(review: PackReview): void {
  // Only a missing key counts: an empty list is present and needs no later format. Each missing
  // key gives a problem of its own.
  for (const key of ["bodies", "physicsMaterials", "environment"] as const) {
    if (!Object.hasOwn(review.pack.scene, key)) {
      review.needsFormat("0.3", `a scene without '${key}'`, "scene#");
    }
  }
}

/**
 * Each call starts its own set of seen ids, so a body and a visual may share an id, but two bodies
 * may not. The problems point at the whole list, and the message names the id.
 */
export function checkSceneIds(review: PackReview): void {
  const { materials, physicsMaterials, bodies, visuals } = review.pack.scene;
  review.uniqueIds(materials, "material", () => "scene#/materials");
  review.uniqueIds(physicsMaterials ?? [], "physicsMaterial", () => "scene#/physicsMaterials");
  review.uniqueIds(bodies ?? [], "body", () => "scene#/bodies");
  review.uniqueIds(visuals, "visual", () => "scene#/visuals");
}

export function checkMaterials(review: PackReview): void {
  const { environment, physicsMaterials, materials } = review.pack.scene;
  // A plain number carries no unit, so `unit` can only object to components that are bound to a
  // parameter.
  environment?.gravity.forEach((g, i) => {
    review.unit(g, "m/s^2", `scene#/environment/gravity/${i}`);
  });
  physicsMaterials?.forEach((material, i) => {
    // Friction may grow without limit, but restitution must stay from 0 to 1. A restitution bound
    // to a parameter that goes from 0 to 1.2 is reported, even if its starting value is 0.5.
    for (const [member, highest, label] of [
      ["staticFriction", inf, "friction"],
      ["kineticFriction", inf, "friction"],
      ["restitution", 1, "restitution"],
    ] as const) {
      const where = `scene#/physicsMaterials/${i}/${member}`;
      review.unit(material[member], "1", where);
      review.range(material[member], 0, highest, label, where);
    }
  });
  materials.forEach(({ texture }, i) => {
    if (texture !== undefined) {
      review.asset(texture, "texture", `scene#/materials/${i}/texture`);
    }
  });
}

/**
 * Works in two passes. The first checks each body and notes its parent; the second follows the
 * parents to find loops, which needs the whole map, because a parent may come later in the list
 * than its child.
 */
export function checkBodies(review: PackReview): void {
  const bodies = review.pack.scene.bodies ?? [];
  const bodyIds = idsOf(bodies);
  const physicsMaterials = idsOf(review.pack.scene.physicsMaterials);
  // Shared by all bodies, so a collider's id must be unique in the whole scene and not just within
  // its body.
  const colliderIds = new Set<string>();
  const parents = new Map<string, string>();

  bodies.forEach((body, i) => {
    const where = `scene#/bodies/${i}`;
    const { parent } = body.transform;
    if (parent !== undefined) {
      if (!bodyIds.has(parent)) {
        const message = `parent '${parent}' is not a body`;
        review.report("REF_UNKNOWN", message, `${where}/transform/parent`);
      } else if (parent === body.id) {
        review.report("PARENT_CYCLE", "body is its own parent", where);
      } else {
        // Unknown parents and bodies that are their own parent stay out of the map. They are
        // reported already, and the second pass would report the latter again.
        parents.set(body.id, parent);
      }
    }
    checkPose(review, body, where);
    if (body.mass !== undefined && body.type === "dynamic") {
      review.unit(body.mass, "kg", `${where}/mass`);
      // The lower bound keeps the mass above 0. The mass of a body that isn't dynamic is not
      // checked.
      review.range(body.mass, 1e-6, inf, "mass", `${where}/mass`);
    } else if (body.type === "dynamic") {
      review.report("MASS_MISSING", `dynamic body '${body.id}' needs 'mass'`, where);
    }
    body.colliders.forEach(({ id, physicsMaterial, shape }, k) => {
      const place = `${where}/colliders/${k}`;
      // The list has one item, so the index would be 0 each time; the callback returns the
      // collider's real place instead.
      review.uniqueIds([{ id }], "collider", () => place, colliderIds);
      if (!physicsMaterials.has(physicsMaterial)) {
        const message = `physicsMaterial '${physicsMaterial}' does not exist`;
        review.report("REF_UNKNOWN", message, `${place}/physicsMaterial`);
      }
      if ((shape.type === "triMesh" || shape.type === "halfSpace") && body.type !== "static") {
        const message = `${shape.type} colliders are only allowed on static bodies`;
        review.report("SHAPE_NOT_ALLOWED", message, `${place}/shape`);
      }
      if ("asset" in shape) review.asset(shape.asset, "model", `${place}/shape/asset`);
    });
  });

  // The walk ends at a body without a noted parent, which leaves `next` undefined, or at a body it
  // has met before, which means a loop. With a under b and b under a, the walk from a collects a
  // and b and stops at a again. Each body of a loop is reported, and so is a body that hangs below
  // one.
  for (const body of parents.keys()) {
    const chain = new Set<string>();
    let next: string | undefined = body;
    while (next !== undefined && !chain.has(next)) {
      chain.add(next);
      next = parents.get(next);
    }
    if (next !== undefined) {
      review.report("PARENT_CYCLE", `parent chain of '${body}' loops`, "scene#/bodies");
    }
  }
}

function checkPose(review: PackReview, { transform }: SceneBody, where: string): void {
  const { position, rotation } = transform;
  position?.forEach((part, k) => {
    review.unit(part, "m", `${where}/transform/position/${k}`);
  });
  // A rotation comes either as Euler angles, where only units matter, or as a quaternion, whose
  // length may differ from 1 by 0.001.
  if (!rotation) return;
  if ("eulerDeg" in rotation) {
    rotation.eulerDeg.forEach((angle, k) => {
      review.unit(angle, "deg", `${where}/transform/rotation/eulerDeg/${k}`);
    });
  } else if (!isUnit(rotation.quaternion)) {
    const message = "quaternion must have unit length";
    review.report("QUATERNION_NOT_UNIT", message, `${where}/transform/rotation`);
  }
}

export function checkVisuals(review: PackReview): void {
  const { scene, mechanism } = review.pack;
  const bodies = idsOf(scene.bodies);
  const materials = idsOf(scene.materials);
  const links = idsOf(mechanism?.links);

  scene.visuals.forEach((visual, i) => {
    const where = `scene#/visuals/${i}`;
    const { body, link, scale, local, material, geometry } = visual;
    // Null is a valid body and needs no lookup. A visual that follows a link must have it.
    if (body !== null && !bodies.has(body)) {
      review.report("REF_UNKNOWN", `body '${body}' does not exist`, `${where}/body`);
    }
    if (link !== undefined) {
      review.needsFormat("0.4", "visual.link", `${where}/link`);
      if (!links.has(link)) {
        review.report("REF_UNKNOWN", `mechanism link '${link}' does not exist`, `${where}/link`);
      }
      if (body !== null) {
        const message = "a visual follows either a body or a link: set body to null";
        review.report("VISUAL_TWO_PARENTS", message, where);
      }
    }
    scale?.forEach((factor, k) => {
      // Only scales bound to a parameter are checked here; plain numbers pass.
      if (!isParamRef(factor)) return;
      const place = `${where}/scale/${k}`;
      review.requireFormat("0.4", "parameter-bound visual sizes need", place);
      // Two units are allowed, which `review.unit` can't express. An undeclared parameter has no
      // unit and isn't reported at this point.
      const unit = review.parameters.get(factor.$param)?.unit;
      if (unit !== undefined && unit !== "m" && unit !== "1") {
        review.report(
          "UNIT_MISMATCH",
          `parameter '${factor.$param}' has unit '${unit}' but a scale needs 'm' or '1'`,
          place,
        );
      }
      // The lower bound keeps a bound scale from reaching zero or turning negative.
      review.range(factor, 1e-9, inf, "a scale", place);
    });
    local?.position?.forEach((part, k) => {
      if (!isParamRef(part)) return;
      const place = `${where}/local/position/${k}`;
      review.requireFormat("0.4", "parameter-bound visual offsets need", place);
      review.unit(part, "m", place);
    });
    if (material !== undefined && !materials.has(material)) {
      review.report("REF_UNKNOWN", `material '${material}' does not exist`, `${where}/material`);
    }
    // A model may go without a material, but a primitive may not.
    if (geometry.kind === "glb") {
      review.asset(geometry.asset, "model", `${where}/geometry/asset`);
    } else if (material === undefined) {
      review.report("VISUAL_MATERIAL_MISSING", "primitive visuals need a material", where);
    }
  });
}

export function checkSceneJoints(review: PackReview): void {
  const bodies = idsOf(review.pack.scene.bodies);
  review.pack.scene.joints?.forEach((joint, i) => {
    for (const end of ["bodyA", "bodyB"] as const) {
      const id = joint[end];
      // A joint's end may be null, which names no body and is accepted.
      if (id !== null && !bodies.has(id)) {
        review.report("REF_UNKNOWN", `${end} '${id}' does not exist`, `scene#/joints/${i}/${end}`);
      }
    }
  });
}

/**
 * Compares both ways, so the manifest and the scene must name the same view types. The set makes a
 * type that several views share count once.
 */
export function checkViews(review: PackReview): void {
  const offered = new Set(review.pack.scene.views.map(({ type }) => type));
  const listed = review.pack.manifest.compat.views;
  for (const type of offered) {
    if (listed.includes(type)) continue;
    const message = `scene has a ${type} view not listed in compat.views`;
    review.report("VIEW_UNDECLARED", message, "scene#/views");
  }
  for (const type of listed) {
    if (offered.has(type)) continue;
    const message = `compat.views lists ${type} but the scene has none`;
    review.report("VIEW_MISSING", message, "scene#/views");
  }
}

export function checkSignalVisuals(review: PackReview): void {
  const { scene, logic } = review.pack;
  const materials = idsOf(scene.materials);
  scene.visuals.forEach((visual, i) => {
    if (!visual.logic) return;
    const where = `scene#/visuals/${i}/logic`;
    const { signal, on } = visual.logic;
    review.needsFormat("0.5", "visual.logic", where);
    // Without a logic document no signal exists, so any signal that a visual names is unknown.
    if (!logic || !logicSignalExists(logic, signal)) {
      review.report("REF_UNKNOWN", `logic signal '${signal}' does not exist`, `${where}/signal`);
    }
    if (!materials.has(on)) {
      review.report("REF_UNKNOWN", `material '${on}' does not exist`, `${where}/on`);
    }
    if (visual.material === undefined) {
      const message = "a visual that shows a signal needs its own material for 0";
      review.report("VISUAL_MATERIAL_MISSING", message, where);
    }
  });
}

export function checkComponentVisuals(review: PackReview): void {
  const components = idsOf(review.pack.circuit?.components);
  review.pack.scene.visuals.forEach(({ component }, i) => {
    if (component === undefined) return;
    const where = `scene#/visuals/${i}/component`;
    review.needsFormat("0.3", "visual.component", where);
    if (!components.has(component)) {
      review.report("REF_UNKNOWN", `circuit component '${component}' does not exist`, where);
    }
  });
}

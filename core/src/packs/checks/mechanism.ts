import type { MechanismDocument, MechanismJoint } from "../../documents/mechanism.ts";
import { farthestCoordinate, fastestDegPerSecond } from "../../engines/kinematics/mechanism.ts";
import { reachable } from "../../protocol/reachable.ts";
import { idsOf, isUnit, type PackReview } from "./review.ts";

const coordinateRange = [-farthestCoordinate, farthestCoordinate] as const;
const speedRange = [-fastestDegPerSecond, fastestDegPerSecond] as const;
const anyNumber = [-Infinity, Infinity] as const;
const maxPoints = 16;

export function checkMechanismDocument(review: PackReview): void {
  const { mechanism, manifest } = review.pack;
  if (!mechanism) return;
  const { frame, links, joints, ground, drivers = [] } = mechanism;

  frame.position.forEach((part, k) => {
    const where = `mechanism#/frame/position/${k}`;
    review.field(part, "m", coordinateRange, "a position", where);
  });
  if (frame.rotation && "eulerDeg" in frame.rotation) {
    frame.rotation.eulerDeg.forEach((angle, k) => {
      const where = `mechanism#/frame/rotation/eulerDeg/${k}`;
      review.field(angle, "deg", anyNumber, "an angle", where);
    });
  } else if (frame.rotation && !isUnit(frame.rotation.quaternion)) {
    const message = "quaternion must have unit length";
    review.report("QUATERNION_NOT_UNIT", message, "mechanism#/frame/rotation");
  }

  const linkIds = new Set<string>();
  links.forEach(({ id, points }, i) => {
    const where = `mechanism#/links/${i}`;
    review.uniqueIds([{ id }], "link", () => where, linkIds);
    if (Object.keys(points).length > maxPoints) {
      const message = `a link has at most ${maxPoints} points`;
      review.report("LIMIT_EXCEEDED", message, `${where}/points`);
    }
    for (const [name, point] of Object.entries(points)) {
      point.forEach((part, k) => {
        const place = `${where}/points/${name}/${k}`;
        review.field(part, "m", coordinateRange, "a point coordinate", place);
      });
    }
  });
  if (!linkIds.has(ground)) {
    const message = `ground link '${ground}' is not declared`;
    review.report("REF_UNKNOWN", message, "mechanism#/ground");
  }

  const jointIds = new Set<string>();
  joints.forEach((joint, i) => {
    const where = `mechanism#/joints/${i}`;
    review.uniqueIds([joint], "joint", () => where, jointIds);
    checkEnds(review, mechanism, joint, where);
    checkAxis(review, joint, `${where}/axis`);
  });

  drivers.forEach((driver, i) => {
    const where = `mechanism#/drivers/${i}`;
    const joint = joints.find(({ id }) => id === driver.joint);
    if (!joint) {
      const message = `driver names unknown joint '${driver.joint}'`;
      review.report("REF_UNKNOWN", message, `${where}/joint`);
    } else if (joint.type !== "revolute") {
      const message = "a rotation driver needs a revolute joint";
      review.report("MECHANISM_DRIVER", message, `${where}/joint`);
    }
    const { startDeg, speedDegPerSecond } = driver;
    review.field(startDeg, "deg", anyNumber, "a start angle", `${where}/startDeg`);
    const place = `${where}/speedDegPerSecond`;
    review.field(speedDegPerSecond, "deg/s", speedRange, "a rotation speed", place);
  });

  checkMotion(review, mechanism);

  const { maxLinks, maxMechanismJoints } = manifest.resources;
  review.declared(links.length, maxLinks, `links: the mechanism has ${links.length}`);
  review.declared(
    joints.length,
    maxMechanismJoints,
    `mechanism joints: the mechanism has ${joints.length}`,
  );
}

function checkEnds(
  review: PackReview,
  { links }: MechanismDocument,
  joint: MechanismJoint,
  where: string,
): void {
  for (const end of ["a", "b"] as const) {
    const { link: id, point } = joint[end];
    const link = links.find(candidate => candidate.id === id);
    if (!link) {
      review.report("REF_UNKNOWN", `link '${id}' does not exist`, `${where}/${end}/link`);
    } else if (!Object.hasOwn(link.points, point)) {
      const message = `link '${id}' has no point '${point}'`;
      review.report("REF_UNKNOWN", message, `${where}/${end}/point`);
    }
  }
  if (joint.a.link === joint.b.link) {
    review.report("JOINT_SELF", "a joint must connect two different links", where);
  }
}

function checkAxis(review: PackReview, { type, axis }: MechanismJoint, where: string): void {
  if (type === "fixed") return;
  const [x, y, z] = axis ?? [0, 0, 0];
  const length = Math.hypot(x, y, z);
  if (length === 0) {
    review.report("JOINT_AXIS", `a ${type} joint needs a non-zero axis`, where);
    return;
  }
  const astray = type === "revolute" ? Math.hypot(x, y) : Math.abs(z);
  if (astray <= 1e-9 * length) return;
  const needed =
    type === "revolute"
      ? "a revolute axis must be the normal of the plane of motion (local z)"
      : "a prismatic axis must lie in the plane of motion (local z = 0)";
  const message = `${needed}: spatial mechanisms are not supported yet`;
  review.report("MECHANISM_NOT_PLANAR", message, where);
}

/** Reports a mechanism in which the motor doesn't determine the motion of every link. */
function checkMotion(
  review: PackReview,
  { links, joints, ground, drivers = [] }: MechanismDocument,
): void {
  const removed = joints.reduce((sum, { type }) => sum + (type === "fixed" ? 3 : 2), 0);
  const freedom = 3 * (links.length - 1) - removed;
  if (freedom !== drivers.length) {
    const message =
      freedom > drivers.length
        ? `the mechanism has ${freedom} degree(s) of freedom but ${drivers.length} driver(s): its motion is not determined`
        : `the mechanism is over-constrained (${freedom} degree(s) of freedom, ${drivers.length} driver(s))`;
    review.report("MECHANISM_MOBILITY", message, "mechanism#/joints");
  }

  const reached = reachable(
    [ground],
    joints.map(({ a, b }) => [a.link, b.link]),
  );
  const loose = [...idsOf(links)].filter(id => !reached.has(id));
  if (loose.length > 0) {
    const message = `not connected to the ground by joints: ${loose.join(", ")}`;
    review.report("MECHANISM_DISCONNECTED", message, "mechanism#/links");
  }
}

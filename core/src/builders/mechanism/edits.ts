import type {
  MechanismBuilderTask,
  MechanismDesign,
  MechanismDesignJoint,
  MechanismOperation,
} from "../../lesson/builderTasks.ts";
import { findPart, joinedPoints } from "./joints.ts";
import { mechanismOperations } from "./offer.ts";

/**
 * Checks that the edits allowed by the task lead from its start to this design. Returns one
 * sentence for each edit that isn't allowed. Links and sliders may always be moved: assembly places
 * them anyway.
 */
export function mechanismEditProblems(
  start: MechanismDesign | null,
  design: MechanismDesign,
  task: MechanismBuilderTask,
): string[] {
  const from = start ?? { ...design, parts: [], joints: [], driver: null };
  const problems: string[] = [];
  const need = (operation: MechanismOperation, changed: boolean, problem: string) => {
    const allowed = (task.operations ?? mechanismOperations).includes(operation);
    if (changed && !allowed) problems.push(`${problem} in this task`);
  };

  need("plane", from.plane !== design.plane, "the working plane cannot be changed");
  const successor = (part: { id: string; type: string }) => {
    const found = findPart(design, part.id);
    return found?.type === part.type ? found : undefined;
  };
  const kept = new Set(from.parts.filter(successor).map(({ id }) => id));
  for (const part of from.parts) {
    need("delete", !kept.has(part.id), `part '${part.id}' cannot be removed`);
  }
  for (const part of from.parts) {
    const now = successor(part);
    if (!now || part.type !== "support") continue;
    const moved = now.x !== part.x || now.y !== part.y || now.angleDeg !== part.angleDeg;
    need("move", moved, `support '${part.id}' cannot be moved`);
  }
  for (const part of from.parts) {
    const now = successor(part);
    if (!now || part.type !== "link") continue;
    need("resize", now.length !== part.length, `link '${part.id}' cannot be resized`);
  }
  need(
    "add",
    design.parts.some(({ id }) => !kept.has(id)),
    "parts cannot be added",
  );

  const betweenKept = ({ a, b }: MechanismDesignJoint) => kept.has(a.part) && kept.has(b.part);
  const before = new Set(from.joints.filter(betweenKept).map(signature));
  const after = new Set(design.joints.filter(betweenKept).map(signature));
  const removed = Array.from(before).some(joint => !after.has(joint));
  need("disconnect", removed, "joints cannot be removed");
  const made = design.joints.some(joint => !betweenKept(joint) || !before.has(signature(joint)));
  need("connect", made, "joints cannot be made");
  const motorMoved = motorSignature(from) !== motorSignature(design);
  need("drive", motorMoved, "the motor cannot be moved, added or removed");
  return problems;
}

/**
 * A text that is the same for joints of the same effect, whatever their ids and the order of their
 * ends.
 */
function signature(joint: MechanismDesignJoint): string {
  const { type, angleDeg = 0 } = joint;
  return JSON.stringify([type, joinedPoints(joint), type === "fixed" ? angleDeg : null]);
}

function motorSignature({ joints, driver }: MechanismDesign): string | null {
  const joint = joints.find(({ id }) => id === driver?.joint);
  return joint ? signature(joint) : null;
}

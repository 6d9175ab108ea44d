import { orientJoint } from "../../../../core/src/builders/mechanism/joints.ts";
import type { MechanismMotion } from "../../../../core/src/builders/mechanism/motion.ts";
import {
  mechanismPointsByType,
  type Pose,
  pointWorldPosition,
} from "../../../../core/src/builders/mechanism/plane.ts";
import type { MotionSample } from "../../../../core/src/builders/mechanism/trialEngine.ts";
import type {
  MechanismDesign,
  MechanismDesignJoint,
  MechanismPointRef,
} from "../../../../core/src/lesson/builderTasks.ts";
import type { Vector3 } from "../../../../core/src/protocol/math.ts";
import { subtractVectors, vectorLength } from "../../../../core/src/protocol/math.ts";
import type { BodyPose } from "../../../../core/src/run/session.ts";
import type { OverlayLine, OverlayMarker, ViewOverlay } from "../../stage/overlay.ts";
import { type JointChoice, samePoint } from "./mechanismEditModel.ts";
import { offsetOf } from "./mechanismScene.ts";

export interface OverlayOptions {
  poses: readonly BodyPose[];
  /** The mechanism's movement over one turn of the motor, when it is assembled. */
  motion: MechanismMotion | null;
  assembled: boolean;
  pending: MechanismPointRef | null;
  choosing: Pick<JointChoice, "a" | "b"> | null;
  selectedJoint: string | null;
  errorParts: ReadonlySet<string>;
}

const colours = {
  free: 0x1d4ed8,
  used: 0x15803d,
  pending: 0xf97316,
  joint: 0xeab308,
  error: 0xdc2626,
  stroke: 0x16a34a,
};
const traceColours = [0x9333ea, 0x0d9488, 0xdb2777, 0x92400e];
/** The same for all, so that joined points are seen as one from every side. */
const markerHeight = 0.05; // metres over the plane
const openGap = 0.001; // metres at which a joint is seen to be open

/**
 * Returns the points that can be tapped, and lines for open joints, traced paths and the parts'
 * range of movement.
 */
export function mechanismOverlay(design: MechanismDesign, options: OverlayOptions): ViewOverlay {
  const lines = options.assembled ? [] : gapLines(design, options.poses);
  const { motion } = options;
  if (motion) lines.push(...traceLines(design, motion), ...strokeLines(design, motion));
  return { markers: markers(design, options), lines };
}

export const markerId = ({ part, point }: MechanismPointRef) => `${part}.${point}`;

function markers(design: MechanismDesign, options: OverlayOptions): OverlayMarker[] {
  const { pending, choosing, selectedJoint, errorParts } = options;
  const chosen = design.joints.find(({ id }) => id === selectedJoint);
  const used = new Set(design.joints.flatMap(({ a, b }) => [markerId(a), markerId(b)]));
  return design.parts.flatMap(part =>
    mechanismPointsByType[part.type].map((name): OverlayMarker => {
      const point = { part: part.id, point: name };
      const among = (ends: { a: MechanismPointRef; b: MechanismPointRef } | null | undefined) =>
        ends ? samePoint(ends.a, point) || samePoint(ends.b, point) : false;
      const waits = samePoint(pending, point) || among(choosing);
      const state = () => {
        if (waits) return "pending";
        if (among(chosen)) return "joint";
        if (errorParts.has(part.id)) return "error";
        return used.has(markerId(point)) ? "used" : "free";
      };
      return {
        id: markerId(point),
        body: part.id,
        local: [...offsetOf(design, point), markerHeight],
        color: colours[state()],
        size: waits || among(chosen) ? 1.45 : name === "m" ? 0.8 : 1,
        ring: among(chosen),
      };
    }),
  );
}

/** Lines between the points of joints that are still open. */
function gapLines(design: MechanismDesign, poses: readonly BodyPose[]): OverlayLine[] {
  return design.joints.flatMap(({ id, type, a, b }) => {
    const [from, to] = [worldPoint(design, a, poses), worldPoint(design, b, poses)];
    if (type === "prismatic" || !from || !to) return [];
    if (vectorLength(subtractVectors(to, from)) <= openGap) return [];
    return { id: `gap_${id}`, points: [from, to], color: colours.pending, dashed: true };
  });
}

/** The lines that belong to each motion, which take long to compute. */
const drawn = new WeakMap<MechanismMotion, Map<string, Vector3[]>>();

function pathOf(motion: MechanismMotion, id: string, draw: () => Vector3[]): Vector3[] {
  const known = drawn.get(motion) ?? new Map<string, Vector3[]>();
  drawn.set(motion, known);
  const path = known.get(id) ?? draw();
  known.set(id, path);
  return path;
}

function traceLines(design: MechanismDesign, motion: MechanismMotion): OverlayLine[] {
  return (design.traces ?? []).flatMap((trace, i) => {
    const id = `trace_${trace.part}_${trace.point}`;
    const points = pathOf(motion, id, () =>
      motion.samples.flatMap(sample => pointIn(design, trace, sample)),
    );
    const color = traceColours[i % traceColours.length]!;
    return points.length > 1 ? { id, points, color } : [];
  });
}

/** From one end of each slider's way to the other. */
function strokeLines(design: MechanismDesign, motion: MechanismMotion): OverlayLine[] {
  const slides = design.joints.filter(({ type }) => type === "prismatic");
  return slides.flatMap(joint => {
    const id = `stroke_${joint.id}`;
    const points = pathOf(motion, id, () => strokeOf(design, joint, motion));
    return points.length > 1 ? { id, points, color: colours.stroke } : [];
  });
}

function strokeOf(
  design: MechanismDesign,
  joint: MechanismDesignJoint,
  { samples }: MechanismMotion,
): Vector3[] {
  const at = ({ joints }: MotionSample) => joints[joint.id]?.position ?? Number.NaN;
  const known = samples.filter(sample => Number.isFinite(at(sample)));
  const [first] = known;
  if (!first) return [];
  let [low, high] = [first, first];
  for (const sample of known) {
    if (at(sample) < at(low)) low = sample;
    if (at(sample) > at(high)) high = sample;
  }
  if (at(high) - at(low) <= 1e-6) return [];
  const slider = orientJoint(design, joint).b;
  return [low, high].flatMap(sample => pointIn(design, slider, sample));
}

const pointIn = (design: MechanismDesign, point: MechanismPointRef, { bodies }: MotionSample) => {
  const place = worldPoint(design, point, bodies);
  return place ? [place] : [];
};

function worldPoint(
  { parts }: MechanismDesign,
  { part, point }: MechanismPointRef,
  poses: readonly (Pose & { id: string })[],
): Vector3 | undefined {
  const found = parts.find(({ id }) => id === part);
  const pose = poses.find(({ id }) => id === part);
  return found && pose && pointWorldPosition(found, point, pose);
}

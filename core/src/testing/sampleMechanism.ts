import { type MechanismOffer, mechanismOffer } from "../builders/mechanism/offer.ts";
import type {
  MechanismBuilderTask,
  MechanismDesign,
  MechanismDesignJoint,
  MechanismPart,
  MechanismPointRef,
} from "../lesson/builderTasks.ts";

// Mechanisms for the builder's tests.

export const task: MechanismBuilderTask = {
  planes: [
    { id: "wall", frame: { position: [0, 1, 0] } },
    { id: "floor", frame: { position: [1, 2, 3], rotation: { eulerDeg: [-90, 0, 0] } } },
  ],
  area: { min: [-3, -3], max: [3, 3] },
  palette: [
    { type: "support", max: 3 },
    { type: "link", max: 4, length: { default: 1, min: 0.1, max: 5 } },
    { type: "slider", max: 2 },
  ],
  joints: ["revolute", "prismatic", "fixed"],
};

export const offer: MechanismOffer = mechanismOffer(task, [
  "kinematics",
  "planar",
  "revolute",
  "prismatic",
  "fixed",
  "rotation-driver",
]);

export const support = (id: string, x: number, angleDeg = 0): MechanismPart => ({
  id,
  type: "support",
  x,
  y: 0,
  angleDeg,
});
export const link = (id: string, length: number, angleDeg = 0): MechanismPart => ({
  id,
  type: "link",
  x: 0,
  y: 0,
  angleDeg,
  length,
});
export const slider = (id: string, x: number): MechanismPart => ({
  id,
  type: "slider",
  x,
  y: 0,
  angleDeg: 0,
});

/** A joint between two points that are written "part.point". */
export function joint(
  id: string,
  a: string,
  b: string,
  more: Partial<MechanismDesignJoint> = {},
): MechanismDesignJoint {
  const end = (name: string) => {
    const [part, point] = name.split(".");
    return { part, point } as MechanismPointRef;
  };
  return { id, type: "revolute", a: end(a), b: end(b), ...more };
}

/** A crank on the first support drives a rocker on the second through a coupler. */
export function fourBar(
  [ground, crank, coupler, rocker]: [number, number, number, number],
  startDeg: number,
  speedDegPerSecond = 90,
): MechanismDesign {
  return {
    version: 1,
    plane: "wall",
    parts: [
      support("s1", 0),
      support("s2", ground),
      link("crank", crank, 60),
      link("coupler", coupler, 20),
      link("rocker", rocker, 80),
    ],
    joints: [
      joint("drive", "s1.pin", "crank.a"),
      joint("knee", "crank.b", "coupler.a"),
      joint("elbow", "coupler.b", "rocker.b"),
      joint("swing", "s2.pin", "rocker.a"),
    ],
    driver: { joint: "drive", startDeg, speedDegPerSecond },
  };
}

/** A crank pushes a slider along its own support's direction; the slide is written backwards. */
export function crankSlider(
  crank: number,
  rod: number,
  speedDegPerSecond: number,
): MechanismDesign {
  return {
    version: 1,
    plane: "floor",
    parts: [support("s1", 0, 30), link("crank", crank), link("rod", rod), slider("block", 1)],
    joints: [
      joint("drive", "crank.a", "s1.pin"),
      joint("knee", "crank.b", "rod.a"),
      joint("wrist", "rod.b", "block.pin"),
      joint("slide", "block.pin", "s1.pin", { type: "prismatic" }),
    ],
    driver: { joint: "drive", startDeg: 30, speedDegPerSecond },
  };
}

/*
 * Builds a small lesson for each of twelve simulation engines from designs written out in code,
 * and times how long a session takes to start and to go through 100 ticks. The designs are plain
 * documents; a helper wraps each in a sample pack that names its engine, integrator and time step.
 * The packs are made once, as the module loads, and the measuring function then runs each of them
 * 50 times with one shared registry. A pack serves all its runs, so a session must leave it as it
 * was for the runs to stay comparable.
 */
import "../core/src/node/index.ts";
import type { ProgramDesign } from "../core/src/engines/automation/document.ts";
import type { ControlDesign } from "../core/src/engines/control-systems/document.ts";
import type { FluidDesign } from "../core/src/engines/fluid-networks/document.ts";
import { createEngineRegistry } from "../core/src/engines/index.ts";
import type { OpticsDesign } from "../core/src/engines/optics/document.ts";
import type { PcbDesign } from "../core/src/engines/pcb-design/document.ts";
import type { RobotDesign } from "../core/src/engines/robotics/document.ts";
import type { StructureDesign } from "../core/src/engines/structures/document.ts";
import type { ThermalDesign } from "../core/src/engines/thermal/document.ts";
import type { CircuitDocument } from "../core/src/packs/documents/circuit.ts";
import type { DesignDocument } from "../core/src/packs/documents/design.ts";
import type { ExperimentDeterminism } from "../core/src/packs/documents/experiment.ts";
import type { LogicDocument, LogicPort } from "../core/src/packs/documents/logic.ts";
import type { MechanismDocument } from "../core/src/packs/documents/mechanism.ts";
import type { LessonPack } from "../core/src/packs/pack.ts";
import {
  type PackParts,
  samplePack,
  slopeParameters,
  slopeScene,
} from "../core/src/run/samplePack.ts";
import { RunSession } from "../core/src/run/session.ts";
import { type Figure, median } from "./figure.ts";

/**
 * With an even number the median is the upper of the two middle times, here the 26th of 50 in
 * order.
 */
const runs = 50;
/**
 * Sets the length of the measured loop and also each lesson's stop time, so the two stay in step
 * when it changes.
 */
const ticks = 100;

/** A 9 V battery, two lamps in parallel behind a switch, and a resistor before them. */
const circuit: CircuitDocument = {
  schemaVersion: "0.1",
  ground: "minus",
  nodes: ["minus", "plus", "fed", "lit"].map(id => ({ id })),
  components: [
    { id: "battery", type: "voltage-source", ports: { p: "plus", n: "minus" }, voltage: 9 },
    { id: "contact", type: "switch", ports: { a: "plus", b: "fed" }, closed: 1 },
    { id: "r1", type: "resistor", ports: { a: "fed", b: "lit" }, resistance: 100 },
    { id: "lamp1", type: "resistor", ports: { a: "lit", b: "minus" }, resistance: 220 },
    { id: "lamp2", type: "resistor", ports: { a: "lit", b: "minus" }, resistance: 330 },
  ],
};

/**
 * A hinge about the z axis that holds a point of one link on a point of another. Each pair names
 * the link first and then its point: crank b with coupler a pins the crank's tip to the coupler's
 * start. In the linkage below the shortest and the longest link, 0.1 and 0.3, add up to less than
 * the other two, 0.25 and 0.25, so the crank can turn right round. At 90 degrees a second it goes
 * from 60 to 150 degrees within the lesson's one second.
 */
const pivot = (id: string, a: [string, string], b: [string, string]) => ({
  id,
  type: "revolute" as const,
  a: { link: a[0], point: a[1] },
  b: { link: b[0], point: b[1] },
  axis: [0, 0, 1] as [number, number, number],
});

/** A crank that rocks a lever through a coupler. */
const mechanism: MechanismDocument = {
  schemaVersion: "0.1",
  ground: "ground",
  frame: { position: [0, 0, 0] },
  links: [
    { id: "ground", points: { a: [0, 0, 0], b: [0.3, 0, 0] } },
    { id: "crank", points: { a: [0, 0, 0], b: [0.1, 0, 0] } },
    { id: "coupler", points: { a: [0, 0, 0], b: [0.25, 0, 0] }, guess: { angleDeg: 40 } },
    { id: "rocker", points: { a: [0, 0, 0], b: [0.25, 0, 0] }, guess: { angleDeg: 100 } },
  ],
  joints: [
    pivot("drive", ["ground", "a"], ["crank", "a"]),
    pivot("knee", ["crank", "b"], ["coupler", "a"]),
    pivot("elbow", ["coupler", "b"], ["rocker", "b"]),
    pivot("base", ["ground", "b"], ["rocker", "a"]),
  ],
  drivers: [{ id: "motor", type: "rotation", joint: "drive", startDeg: 60, speedDegPerSecond: 90 }],
};

/**
 * Joins two pins, each written as component and pin with a dot between them. From "beat.y" to
 * "bit0.clk" it makes a wire with the id "beat_y_bit0_clk". As the id holds both ends, wires
 * between different pins of this counter get different ids.
 */
const wire = (from: string, to: string) => {
  const port = (name: string): LogicPort => {
    // The defaults cover a name without a dot, which would give an empty pin. The cast below
    // accepts any text as a pin, so the compiler does not notice a misspelt one.
    const [component = "", pin = ""] = name.split(".");
    return { component, port: pin as LogicPort["port"] };
  };
  return { id: `${from}_${to}`.replaceAll(".", "_"), from: port(from), to: port(to) };
};

/** A four-bit ripple counter with a lamp for each bit. */
const bits = [0, 1, 2, 3];
/**
 * Each flip-flop gets its own inverted output as data, so it changes over at every clock edge that
 * it acts on, and the same inverted output is the clock of the next one. Each bit therefore
 * changes half as often as the one before it: a beat of 0.04 s gives the first lamp a period of
 * 0.08 s and the fourth one of 0.64 s. The lesson's one second holds 25 beats, enough for all 16
 * counts of four bits.
 */
const logic: LogicDocument = {
  schemaVersion: "0.1",
  components: [
    { id: "beat", type: "clock", periodSeconds: 0.04 },
    ...bits.flatMap(i => [
      { id: `bit${i}`, type: "dff" as const },
      { id: `lamp${i}`, type: "output" as const },
    ]),
  ],
  wires: bits.flatMap(i => [
    wire(i === 0 ? "beat.y" : `bit${i - 1}.nq`, `bit${i}.clk`),
    wire(`bit${i}.nq`, `bit${i}.d`),
    wire(`bit${i}.q`, `lamp${i}.a`),
  ]),
};

/**
 * The id is made of both ends, such as road0_top1, so a second bar between the same nodes in the
 * same order would repeat it. The material must be one that the structure lists. The bridge below
 * has 8 nodes, 13 bars and 3 support reactions, and 13 + 3 is just 2 × 8: the truss is statically
 * determinate, and leaving out a single bar would make it a mechanism that cannot carry the load.
 */
const bar = (a: string, b: string) => ({ id: `${a}_${b}`, a, b, material: "steel", area: 500 });

/** A bridge of four fields over a river 16 m wide, with a truck in the middle. */
const structure: StructureDesign = {
  schemaVersion: "0.1",
  kind: "structure",
  selfWeight: true,
  materials: [{ id: "steel", E: 200, density: 7850, yield: 250 }],
  nodes: [
    ...[0, 1, 2, 3, 4].map(i => ({ id: `road${i}`, x: 4 * i, y: 0 })),
    ...[1, 2, 3].map(i => ({ id: `top${i}`, x: 4 * i, y: 3 })),
  ],
  members: [
    ...[0, 1, 2, 3].map(i => bar(`road${i}`, `road${i + 1}`)),
    ...[1, 2, 3].map(i => bar(`road${i}`, `top${i}`)),
    bar("road0", "top1"),
    bar("top1", "top2"),
    bar("top2", "top3"),
    bar("top3", "road4"),
    bar("top1", "road2"),
    bar("road2", "top3"),
  ],
  supports: [
    { node: "road0", type: "pin" },
    { node: "road4", type: "roller" },
  ],
  loads: [{ node: "road2", fx: 0, fy: -20000 }],
};

/** Six resistors in a chain, half of it routed. */
const chips = [0, 1, 2, 3, 4, 5];
/**
 * Resistor i stands at x = 8 + 12i with a pad 3 to each side, and net i joins the second pad of
 * resistor i - 1 to the first pad of resistor i. For net 1 these pads lie at 11 and 17, which is
 * where trace 1 begins and ends: 12 - 1 and 12 + 5, with a bend at (14, 12) between them. Nets 4
 * and 5 have no trace. The traces repeat this spacing in numbers of their own, so whoever moves
 * the resistors must move them too.
 */
const pcb: PcbDesign = {
  schemaVersion: "0.1",
  kind: "pcb",
  board: { width: 80, height: 30 },
  rules: {
    layers: ["top", "bottom"],
    minTraceWidth: 0.25,
    minClearance: 0.2,
    edgeClearance: 0.5,
    minViaDrill: 0.3,
    minAnnularRing: 0.15,
  },
  footprints: [
    {
      id: "axial",
      pads: [-3, 3].map((x, i) => ({
        id: `${i + 1}`,
        x,
        y: 0,
        shape: "round",
        w: 1.6,
        h: 1.6,
        drill: 0.8,
      })),
      body: { w: 4, h: 2, height: 2 },
    },
  ],
  components: chips.map(i => ({
    id: `r${i}`,
    footprint: "axial",
    x: 8 + 12 * i,
    y: 15,
    rotation: 0,
  })),
  nets: chips.slice(1).map(i => ({ id: `n${i}`, pads: [`r${i - 1}.2`, `r${i}.1`] })),
  traces: [1, 2, 3].map(i => ({
    id: `t${i}`,
    layer: "top",
    width: 0.5,
    points: [
      [12 * i - 1, 15],
      [12 * i + 2, 12],
      [12 * i + 5, 15],
    ],
  })),
  vias: [],
};

/** A pedestrian light: green, yellow and red by time, sooner when the button is pressed. */
const program: ProgramDesign = {
  schemaVersion: "0.1",
  kind: "program",
  inputs: [{ id: "button", type: "event" }],
  outputs: ["red", "yellow", "green"].map(id => ({ id, type: "bool" })),
  variables: [{ id: "rounds", min: 0, max: 100, initial: 0 }],
  initial: "go",
  states: Object.entries({ go: "green", slow: "yellow", halt: "red" }).map(([id, lamp], i) => ({
    id,
    x: 4 * i,
    y: 0,
    entry: ["red", "yellow", "green"].map(set => ({ set, to: Number(set === lamp) })),
  })),
  transitions: [
    { id: "t1", from: "go", to: "slow", when: { any: [{ input: "button" }, { after: 0.4 }] } },
    { id: "t2", from: "slow", to: "halt", when: { after: 0.1 } },
    { id: "t3", from: "halt", to: "go", when: { after: 0.3 }, do: [{ inc: "rounds" }] },
  ],
  monitors: [{ id: "both", when: { all: [{ input: "button" }, { not: { input: "button" } }] } }],
  test: { changes: [{ t: 0.2, input: "button" }] },
};

/** A robot that drives on until a wall is near, then turns. */
const robot: RobotDesign = {
  schemaVersion: "0.1",
  kind: "robot",
  field: {
    width: 3,
    height: 2,
    obstacles: [{ id: "box", x: 2, y: 0.8, w: 0.4, h: 0.4 }],
    lines: [
      {
        id: "track",
        width: 0.02,
        points: [
          [0.2, 1],
          [2.8, 1],
        ],
      },
    ],
    goal: { x: 2.7, y: 1.7, r: 0.2 },
  },
  robot: {
    chassis: { length: 0.2, width: 0.16, mass: 0.8 },
    wheels: { radius: 0.03, track: 0.14 },
    motors: { maxRpm: 120, timeConstant: 0.1 },
    battery: { voltage: 6, ratedVoltage: 6 },
    start: { x: 0.4, y: 1, heading: 0 },
    sensors: [
      { id: "eye", type: "distance", x: 0.1, y: 0, angle: 0, range: 1 },
      { id: "floor", type: "line", x: 0.08, y: 0 },
    ],
  },
  program: {
    schemaVersion: "0.1",
    kind: "program",
    inputs: [
      { id: "ahead", type: "number", min: 0, max: 100, initial: 100 },
      { id: "dark", type: "bool" },
    ],
    outputs: ["left", "right"].map(id => ({ id, type: "number", min: -100, max: 100 })),
    initial: "drive",
    states: [
      {
        id: "drive",
        x: 0,
        y: 0,
        entry: [
          { set: "left", to: 80 },
          { set: "right", to: 80 },
        ],
      },
      {
        id: "turn",
        x: 4,
        y: 0,
        entry: [
          { set: "left", to: -40 },
          { set: "right", to: 40 },
        ],
      },
    ],
    transitions: [
      { id: "near", from: "drive", to: "turn", when: { cmp: "lt", a: { input: "ahead" }, b: 30 } },
      { id: "free", from: "turn", to: "drive", when: { cmp: "ge", a: { input: "ahead" }, b: 60 } },
    ],
  },
  links: {
    sensors: [
      { sensor: "eye", input: "ahead" },
      { sensor: "floor", input: "dark" },
    ],
    motors: [
      { motor: "left", output: "left" },
      { motor: "right", output: "right" },
    ],
  },
};

/** A heated house behind an insulated wall. */
const thermal: ThermalDesign = {
  schemaVersion: "0.1",
  kind: "thermal",
  ambient: { temperature: 0 },
  materials: [
    { id: "brick", conductivity: 0.6, density: 1700, specificHeat: 840 },
    { id: "wool", conductivity: 0.04, density: 30, specificHeat: 800 },
  ],
  bodies: [
    { id: "room", material: "brick", mass: 200, initial: 18, x: 2, y: 2 },
    { id: "wall", material: "brick", mass: 2000, initial: 10, x: 6, y: 2 },
    { id: "attic", material: "wool", mass: 50, initial: 5, x: 2, y: 6 },
  ],
  links: [
    { id: "inner", a: "room", b: "wall", area: 40, film: 8 },
    {
      id: "outer",
      a: "wall",
      b: "ambient",
      area: 40,
      layers: [
        { material: "brick", thickness: 120 },
        { material: "wool", thickness: 100 },
      ],
    },
    { id: "roof", a: "room", b: "attic", area: 30, layers: [{ material: "wool", thickness: 200 }] },
    { id: "tiles", a: "attic", b: "ambient", area: 35, film: 10 },
  ],
  heaters: [{ id: "stove", body: "room", power: 1500 }],
  sensors: [{ id: "gauge", body: "room", threshold: 20 }],
};

/** A fan of rays through a lens and a prism onto a screen, past a mirror. */
const optics: OpticsDesign = {
  schemaVersion: "0.1",
  kind: "optics",
  bench: { width: 100, height: 60 },
  materials: [{ id: "glass", n: 1.5 }],
  sources: [
    { id: "lamp", type: "point", x: 10, y: 30, angle: 0, rays: 9, spread: 30 },
    { id: "laser", type: "ray", x: 10, y: 10, angle: 20 },
  ],
  mirrors: [{ id: "mirror", x: 60, y: 50, angle: 0, length: 30 }],
  lenses: [{ id: "lens", x: 35, y: 30, angle: 90, length: 20, focal: 20 }],
  screens: [{ id: "screen", x: 95, y: 30, angle: 90, length: 50 }],
  media: [{ id: "block", material: "glass", shape: "rect", x: 50, y: 20, w: 10, h: 20, angle: 15 }],
};

/**
 * The length is given and does not follow from the drawing: tank and fork lie 3 apart, yet their
 * pipe is 5 long. In the network below, the pipe from left to right closes a ring with the fork,
 * so the flows there depend on one another. The half-open valve before the first tap makes the two
 * sides unequal; without it they would mirror each other, and that pipe would carry no flow.
 */
const pipe = (a: string, b: string, diameter = 4) => ({
  id: `${a}_${b}`,
  a,
  b,
  length: 5,
  diameter,
});

/** A tank that feeds two taps through a ring. */
const fluid: FluidDesign = {
  schemaVersion: "0.1",
  kind: "fluid",
  fluid: { density: 1000, viscosity: 1 },
  nodes: [
    { id: "tank", x: 0, y: 0, z: 1 },
    { id: "fork", x: 3, y: 0, z: 0.9 },
    { id: "left", x: 5, y: 2, z: 0.9 },
    { id: "right", x: 5, y: -2, z: 0.9 },
    { id: "tap1", x: 8, y: 2, z: 0.8 },
    { id: "tap2", x: 8, y: -2, z: 0.8 },
  ],
  pipes: [
    pipe("tank", "fork", 5),
    pipe("fork", "left"),
    pipe("fork", "right"),
    pipe("left", "right"),
    { ...pipe("left", "tap1"), valve: { opening: 0.5 } },
    pipe("right", "tap2"),
  ],
  tanks: [{ id: "source", node: "tank", level: 0.2 }],
  outlets: ["tap1", "tap2"].map(node => ({ id: `at_${node}`, node })),
};

/** A PID controller that keeps an oven at its temperature. */
const control: ControlDesign = {
  schemaVersion: "0.1",
  kind: "control",
  plant: { type: "first", quantity: "temperature", gain: 2, tau: 20, rest: 20 },
  sensor: { sample: 0.1 },
  controller: { type: "pid", kp: 3, ki: 0.2, kd: 1, tf: 0.5, antiWindup: true },
  actuator: { min: 0, max: 100, rate: 50 },
  setpoint: [{ t: 0, value: 60 }],
  disturbances: [{ t: 0.5, value: -10, at: "input" }],
};

/**
 * Pairs the engine's short name with its pack. The name labels the rows of the table, and with the
 * prefix it is the identifier by which the pack asks for its engine.
 */
const lesson = (
  name: string,
  integrator: ExperimentDeterminism["integrator"],
  documents: PackParts,
  fixedTimestep = 0.01,
): [string, LessonPack] => {
  const engine = `vornalis.${name}`;
  const determinism = { engine, integrator, fixedTimestep };
  // Keeps what the documents say about the experiment, such as the slope's parameters, but sets
  // the stop rule itself. It follows from the time step: 100 ticks of 0.01 s end at 1 s, and the
  // thermal lesson with its steps of 10 s ends at 1000 s. So each lesson lasts as many ticks as
  // the measured loop takes.
  const experiment = {
    ...documents.experiment,
    stop: [{ type: "time" as const, seconds: ticks * fixedTimestep }],
  };
  // Experiment and determinism come after the spread, so they win over parts of the same name in
  // the documents.
  return [name, samplePack({ ...documents, experiment, determinism })];
};
/**
 * Engines that work on a design share this one slot of the pack, while the scene, circuit,
 * mechanism and logic have slots of their own.
 */
const design = (document: DesignDocument): PackParts => ({ design: document });

/** An ordinary lesson for each engine. */
export const lessons = [
  lesson("rigid-body", "semi-implicit-euler", {
    scene: slopeScene(),
    experiment: { parameters: slopeParameters(0.2, 30) },
  }),
  lesson("electrical-dc", "static", { circuit }),
  lesson("kinematics", "kinematic", { mechanism }),
  lesson("digital-logic", "discrete", { logic }),
  lesson("pcb-design", "static", design(pcb)),
  lesson("structures", "static", design(structure)),
  lesson("automation", "discrete", design(program)),
  lesson("robotics", "discrete", design(robot)),
  lesson("thermal", "implicit-euler", design(thermal), 10),
  lesson("optics", "static", design(optics)),
  lesson("fluid-networks", "static", design(fluid)),
  lesson("control-systems", "discrete", design(control)),
];

/** For each engine, what it takes to start a lesson and to go through 100 of its states. */
export function figures(): Figure[] {
  const registry = createEngineRegistry();
  // All runs of one engine come before the next engine's. Its first runs are slower, until the
  // JavaScript runtime has compiled the busy code, but with 50 runs they hardly move the median.
  return lessons.flatMap(([name, pack]) => {
    const starts: number[] = [];
    const strides: number[] = [];
    for (let run = 0; run < runs; run++) {
      // Made anew for each run and before the clock is read, so that building a session does not
      // count as starting it.
      const session = new RunSession(pack, registry, {}, { validateTraffic: false });
      const began = performance.now();
      session.start();
      // This one reading ends the start and begins the ticks, so no time between them is lost or
      // counted twice.
      const started = performance.now();
      // reports may be computed only when somebody reads them
      for (let tick = 0; tick < ticks; tick++) Object.values(session.step());
      // Comes before the other push because this clock is still running, while the start's time is
      // already fixed by two readings.
      strides.push(performance.now() - started);
      starts.push(started - began);
      // Clears up only after both times are taken, so its cost shows in neither.
      session.reset();
    }
    const stride = median(strides);
    const figures = [
      { name: `${name}: start`, value: median(starts), unit: "ms" },
      { name: `${name}: ${ticks} ticks`, value: stride, unit: "ms" },
    ];
    if (name !== "rigid-body") return figures;
    // The rigid-body engine gets a third row with its speed, worked out from the same median: 100
    // ticks in 5 ms are 20,000 ticks a second.
    return [...figures, { name, value: ticks / (stride / 1000), unit: "ticks/s" }];
  });
}

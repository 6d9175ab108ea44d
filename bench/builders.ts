/*
 * Times the analysis of a circuit, a mechanism and a logic design, as it would follow an edit in a
 * builder. The designs are fixed, and each timed closure takes one of them to its result: the
 * circuit is compiled, stepped once in a session and read, while the other two go through a single
 * analysis call. The lesson packs, the engine registry and the logic offer are made once
 * beforehand, so their cost stays out of the figures.
 */
import "../core/src/node/index.ts";
import { circuitLabPack, compileCircuitDesign } from "../core/src/builders/circuit/compile.ts";
import { circuitBuilderMetrics } from "../core/src/builders/circuit/readings.ts";
import { logicOffer } from "../core/src/builders/logic/offer.ts";
import { previewLogicDesign } from "../core/src/builders/logic/preview.ts";
import { analyseMechanism } from "../core/src/builders/mechanism/analysis.ts";
import type {
  CircuitBuilderTask,
  CircuitDesign,
  LogicBuilderTask,
  LogicDesign,
} from "../core/src/lesson/builderTasks.ts";
import { createEngineRegistry } from "../core/src/run/engines.ts";
import { RunSession } from "../core/src/run/session.ts";
import { samplePack } from "../core/src/testing/loadedPack.ts";
import * as mechanism from "../core/src/testing/sampleMechanism.ts";
import { type Figure, medianMs } from "./figure.ts";

const runs = 50;
const registry = createEngineRegistry();
const place = { x: 5, y: 5, rot: 0 } as const;

const circuitTask: CircuitBuilderTask = {
  board: { width: 20, height: 10 },
  palette: [
    { type: "voltage-source", max: 1, value: { default: 9 } },
    { type: "resistor", max: 10, value: { default: 100 } },
    { type: "switch", max: 1 },
  ],
};

/** Ten lamps side by side behind a switch. */
const lamps = Array.from({ length: 10 }, (_, i) => `lamp${i}`);
/**
 * With the switch closed each lamp of 100 ohms lies straight across the 9 V battery and carries
 * 0.09 A, so the ten draw 0.9 A together. They also use up the palette's limit of ten resistors;
 * an eleventh lamp needs a higher limit there.
 */
const circuit: CircuitDesign = {
  version: 1,
  parts: [
    { id: "battery", type: "voltage-source", ...place, value: 9 },
    { id: "contact", type: "switch", ...place, closed: true },
    ...lamps.map(id => ({ id, type: "resistor" as const, ...place, value: 100 })),
  ],
  wires: [
    { id: "feed", a: { part: "battery", port: "p" }, b: { part: "contact", port: "a" } },
    ...lamps.flatMap((id, i) => [
      { id: `w${i}a`, a: { part: "contact", port: "b" }, b: { part: id, port: "a" } } as const,
      { id: `w${i}b`, a: { part: id, port: "b" }, b: { part: "battery", port: "n" } } as const,
    ]),
  ],
};

const logicTask: LogicBuilderTask = {
  board: { width: 40, height: 30 },
  palette: [
    { id: "toggle", type: "switch", max: 4 },
    { id: "differ", type: "xor", max: 8 },
    { id: "lamp", type: "lamp", max: 8 },
  ],
};

/** A chain of gates in which every next one compares with the same switch. */
const gates = Array.from({ length: 8 }, (_, i) => `g${i}`);
/**
 * The first gate gets the switch on both inputs and so gives 0. The next compares the switch with
 * that 0 and follows the switch, the one after gives 0 again, and so on, until g7 passes the
 * switch's state to the lamp. The last wire names g7 outright, so it must change with the number
 * of gates.
 */
const logic: LogicDesign = {
  version: 1,
  parts: [
    { id: "s", item: "toggle", ...place },
    ...gates.map((id, i) => ({ id, item: "differ", ...place, x: 4 * i + 4, y: 10 })),
    { id: "l", item: "lamp", ...place, y: 20 },
  ],
  wires: [
    ...gates.flatMap((part, i) => [
      { id: `${part}a`, from: { part: "s", port: "y" }, to: { part, port: "a" } } as const,
      {
        id: `${part}b`,
        from: { part: i === 0 ? "s" : `g${i - 1}`, port: "y" },
        to: { part, port: "b" },
      } as const,
    ]),
    { id: "last", from: { part: "g7", port: "y" }, to: { part: "l", port: "a" } },
  ],
};

/** The time for a builder's analysis, which follows each of the learner's changes. */
export function figures(): Figure[] {
  const lesson = (engine: string, integrator: "static" | "kinematic" | "discrete") =>
    samplePack({ determinism: { engine: `vornalis.${engine}`, integrator } });

  const circuits = lesson("electrical-dc", "static");
  // Every call compiles anew and makes a new session, so compiling, starting and the first step
  // all count into the time.
  const analyseCircuit = () => {
    const compiled = compileCircuitDesign(circuit, circuitTask);
    const session = new RunSession(circuitLabPack(circuits, compiled), registry);
    session.start();
    return circuitBuilderMetrics(circuit, compiled, session.step());
  };
  const linkages = { pack: lesson("kinematics", "kinematic"), registry };
  const fourBar = mechanism.fourBar([2, 0.5, 2, 1.5], 60);
  const turn = () => analyseMechanism(linkages, fourBar, mechanism.task, mechanism.offer);
  const gatework = { pack: lesson("digital-logic", "discrete"), registry };
  const offer = logicOffer(logicTask, ["input", "xor", "output", "live-inputs"]);
  const preview = () => previewLogicDesign(gatework, logic, logicTask, offer);

  // a refused design would be quick for nothing
  if (!turn().motion || !preview().verdict?.ok) throw new Error("a benchmark's design is broken");
  // Each value is the median of 50 calls.
  return [
    { name: "circuit: analysis", value: medianMs(runs, analyseCircuit), unit: "ms" },
    { name: "mechanism: analysis", value: medianMs(runs, turn), unit: "ms" },
    { name: "logic: analysis", value: medianMs(runs, preview), unit: "ms" },
  ];
}

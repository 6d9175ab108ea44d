import { EngineError } from "../../protocol/engine.ts";
import type { DesignValueMap } from "../../protocol/messages.ts";
import { roundReading } from "../readings.ts";
import type { FluidDesign } from "./document.ts";
import { solveHydraulics } from "./hydraulics.ts";
import { largestBackflow, largestReynolds, lowestPressure } from "./modelIssues.ts";
import type { FluidStop } from "./refusals.ts";
import { validateFluidDesign } from "./validate.ts";

/** The part of a solved pipe network that editors draw. */
export interface FluidReport {
  kind: "fluid";
  /** Metres, by node; a node that is cut off has neither head nor pressure. */
  heads: Record<string, number>;
  /** kPa above the atmosphere, by node. */
  pressures: Record<string, number>;
  /** mL/s from end `a` to end `b`, by pipe. */
  flows: Record<string, number>;
  issues: FluidIssue[];
  /** The nodes at which a single pipe ends in nothing. */
  deadEnds: string[];
  /** The lowest and highest pressure to draw, in kPa. */
  scale: [lowest: number, highest: number];
}

/** Where the solution leaves the laminar model. */
export type FluidIssue =
  | { code: "floating"; node: string }
  | { code: "vacuum"; node: string; pressure: number }
  | { code: "turbulent"; pipe: string; at: "pipe" | "valve"; reynolds: number }
  | { code: "backflow"; outlet: string; flow: number };

const closedResistance = 1e12; // kPa·s/mL, in place of an infinite one
const millilitres = 1e6; // in a m³
export const reportedResistance = 1e9; // Pa·s/m³ in a kPa·s/mL

/** Finds the heads at which as much flows into every node of a design as out of it. */
export function solvePipeNetwork(design: FluidDesign): {
  values: DesignValueMap;
  report: FluidReport;
} {
  validateFluidDesign(design);
  const { nodes, tanks = [], outlets = [] } = design;
  const { density, viscosity } = design.fluid;
  const { weight, conduits, datum, heads, held, connected } = solveHydraulics(design);
  const places = new Map(nodes.map(({ id }, i) => [id, i]));
  const placeOf = (node: string) => places.get(node)!;

  const pipeEnds = new Uint8Array(nodes.length);
  for (const { a, b } of conduits) {
    pipeEnds[a]!++;
    pipeEnds[b]!++;
  }
  const report: FluidReport = {
    kind: "fluid",
    heads: {},
    pressures: {},
    flows: {},
    issues: nodes
      .filter((_, i) => !connected[i] && pipeEnds[i]! > 0)
      .map(({ id }) => ({ code: "floating", node: id })),
    deadEnds: nodes.filter((_, i) => pipeEnds[i] === 1 && !held[i]).map(({ id }) => id),
    scale: [0, 1],
  };
  const values: DesignValueMap = {};

  nodes.forEach(({ id, z }, i) => {
    if (!connected[i]) return;
    const pressure = roundReading(((heads[i]! - (z - datum)) * weight) / 1000);
    values[`head:${id}`] = report.heads[id] = roundReading(heads[i]! + datum);
    values[`pressure:${id}`] = report.pressures[id] = pressure;
    if (pressure < lowestPressure) report.issues.push({ code: "vacuum", node: id, pressure });
  });
  const pressures = Object.values(report.pressures);
  const [minPressure, maxPressure] = [Math.min(...pressures), Math.max(...pressures)];
  report.scale = [Math.min(0, Math.floor(minPressure)), Math.max(1, Math.ceil(maxPressure))];

  /** The inflow minus the outflow of each node, m³/s. */
  const gains = new Float64Array(nodes.length);
  let balanceScale = 0;
  let maxReynolds = 0;
  let pumpPower = 0;
  const reynoldsOf = (flow: number, diameter: number) =>
    roundReading((density * speedOf(flow, diameter) * diameter) / (viscosity / 1000));
  const checkLaminar = (pipe: string, at: "pipe" | "valve", reynolds: number) => {
    maxReynolds = Math.max(maxReynolds, reynolds);
    if (reynolds > largestReynolds) {
      report.issues.push({ code: "turbulent", pipe, at, reynolds });
    }
    return reynolds;
  };
  for (const conduit of conduits) {
    const { a, b, resistance, valveResistance, conductance, pumpHead } = conduit;
    const { id, valve, pump } = conduit.pipe;
    const flowing = conductance > 0 && connected[a] === 1;
    const flow = flowing ? conductance * (heads[a]! - heads[b]! + pumpHead) : 0;
    if (flowing) {
      const largestTerms = Math.abs(heads[a]!) + Math.abs(heads[b]!) + Math.abs(pumpHead);
      balanceScale = Math.max(balanceScale, conductance * largestTerms);
    }
    gains[a]! -= flow;
    gains[b]! += flow;

    const diameter = conduit.pipe.diameter / 1000;
    values[`flow:${id}`] = report.flows[id] = roundReading(flow * millilitres);
    values[`velocity:${id}`] = roundReading(speedOf(flow, diameter));
    values[`reynolds:${id}`] = checkLaminar(id, "pipe", reynoldsOf(flow, diameter));
    values[`resistance:${id}`] = roundReading(resistance / reportedResistance);
    const lossOver = resistance + (flowing ? valveResistance : 0);
    values[`friction_loss:${id}`] = roundReading((Math.abs(flow) * lossOver) / 1000);
    if (valve) {
      const isOpen = valve.opening > 0;
      const passage = ((valve.diameter ?? conduit.pipe.diameter) / 1000) * Math.sqrt(valve.opening);
      values[`valve_resistance:${id}`] = isOpen
        ? roundReading(valveResistance / reportedResistance)
        : closedResistance;
      const reynolds = isOpen ? reynoldsOf(flow, passage) : 0;
      values[`valve_reynolds:${id}`] = checkLaminar(id, "valve", reynolds);
    }
    if (pump) {
      const power = pump.pressure * 1000 * flow;
      pumpPower += power;
      values[`pump_power:${id}`] = roundReading(power);
    }
  }

  let supply = 0;
  for (const { id, node } of tanks) {
    const flow = -gains[placeOf(node)]!;
    supply += flow;
    values[`tank_flow:${id}`] = roundReading(flow * millilitres);
  }
  let outflow = 0;
  for (const { id, node } of outlets) {
    const gain = gains[placeOf(node)]!;
    outflow += gain;
    const flow = roundReading(gain * millilitres);
    values[`outflow:${id}`] = flow;
    if (flow < -largestBackflow) report.issues.push({ code: "backflow", outlet: id, flow });
  }

  const balanceError = gains.reduce(
    (largest, gain, i) => (held[i] ? largest : Math.max(largest, Math.abs(gain))),
    0,
  );
  if (!(balanceError <= 1e-9 * balanceScale)) {
    throw new EngineError(
      "numerical_failure",
      "the flows at a node do not add up to zero: the network is too ill-conditioned for an accurate result",
      "design/pipes",
      { reason: "unevenPipes" } satisfies FluidStop,
    );
  }

  const volume = conduits.reduce(
    (sum, { pipe }) => sum + sectionOf(pipe.diameter / 1000) * pipe.length,
    0,
  );
  const issueCount = (code: FluidIssue["code"]) =>
    report.issues.filter(issue => issue.code === code).length;
  values.total_outflow = roundReading(outflow * millilitres);
  values.total_supply = roundReading(supply * millilitres);
  values.max_reynolds = maxReynolds;
  values.turbulent_pipes = issueCount("turbulent");
  values.backflow_outlets = issueCount("backflow");
  values.vacuum_nodes = issueCount("vacuum");
  values.floating_nodes = issueCount("floating");
  values.model_issues = report.issues.length;
  values.mass_balance_error = roundReading(balanceError * millilitres);
  values.max_pressure = maxPressure;
  values.min_pressure = minPressure;
  values.pipe_volume = roundReading(volume * millilitres);
  values.pump_power = roundReading(pumpPower);
  return { values, report };
}

/** m² */
function sectionOf(diameter: number): number {
  return (Math.PI * diameter * diameter) / 4;
}

/** m/s */
function speedOf(flow: number, diameter: number): number {
  return Math.abs(flow) / sectionOf(diameter);
}

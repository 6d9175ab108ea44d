import { roundTo } from "../../protocol/math.ts";
import type { DesignValueMap } from "../../protocol/messages.ts";
import type { ThermalDesign, ThermalHeater } from "./document.ts";
import {
  heatFlow,
  type TemperatureScale,
  type ThermalNetwork,
  type ThermalState,
} from "./network.ts";

/** What the editors draw of a thermal network at one moment. */
export interface ThermalReport {
  kind: "thermal";
  /** Seconds. */
  time: number;
  /** degC by body. */
  temperatures: Record<string, number>;
  /** Watt from `a` to `b` by link. */
  flows: Record<string, number>;
  /** Watt by heater. */
  heaters: Record<string, number>;
  /** Seconds by sensor with a threshold, -1 until it is passed. */
  reached: Record<string, number>;
  scale: TemperatureScale;
}

/** A state and what follows from it; lists are in the design's order. */
interface Moment {
  state: ThermalState;
  time: number;
  /** Watt of each link, from `a` to `b`. */
  flows: number[];
  /** Watt of each heater. */
  powers: number[];
  /** Watt that each place gets. */
  gains: number[];
}

type Reading = (now: Moment) => number;

const round = (value: number) => roundTo(value, 9);

/** Reads a network's states. A run reads one in every tick, so all keys are made beforehand. */
export class ThermalReadings {
  private readonly design: ThermalDesign;
  private readonly network: ThermalNetwork;
  private readonly readings: [key: string, read: Reading][];

  constructor(design: ThermalDesign, network: ThermalNetwork) {
    this.design = design;
    this.network = network;
    this.readings = [...readingsOf(design, network)];
  }

  read(state: ThermalState): { values: DesignValueMap; design: ThermalReport } {
    const now = this.momentOf(state);
    const values: DesignValueMap = {};
    for (const [key, read] of this.readings) values[key] = round(read(now));
    return { values, design: this.report(now) };
  }

  private report({ state, time, flows, powers }: Moment): ThermalReport {
    const { bodies, links, heaters = [], sensors = [] } = this.design;
    const { temperatures, reached, scale } = state;
    const report: ThermalReport = {
      kind: "thermal",
      time: round(time),
      temperatures: {},
      flows: {},
      heaters: {},
      reached: {},
      scale: [scale[0], scale[1]],
    };
    for (const [i, { id }] of bodies.entries()) report.temperatures[id] = round(temperatures[i]!);
    for (const [i, { id }] of links.entries()) report.flows[id] = round(flows[i]!);
    for (const [i, { id }] of heaters.entries()) report.heaters[id] = powers[i]!;
    for (const { id, threshold } of sensors) {
      if (threshold !== undefined) report.reached[id] = reached.get(id) ?? -1;
    }
    return report;
  }

  private momentOf(state: ThermalState): Moment {
    const { paths, heated, dt } = this.network;
    const { temperatures } = state;
    const time = state.tick * dt;
    const flows = paths.map(path => heatFlow(path, temperatures));
    const powers = (this.design.heaters ?? []).map(heater => powerAt(heater, time));
    const gains = temperatures.map(() => 0);
    for (let i = 0; i < powers.length; i++) gains[heated[i]!]! += powers[i]!;
    for (let i = 0; i < paths.length; i++) {
      gains[paths[i]!.a]! -= flows[i]!;
      gains[paths[i]!.b]! += flows[i]!;
    }
    return { state, time, flows, powers, gains };
  }
}

/** The values of a design in the order in which they are reported. */
function* readingsOf(design: ThermalDesign, network: ThermalNetwork): Generator<[string, Reading]> {
  const { bodies, heaters = [], sensors = [] } = design;
  const { capacities, paths, measured, timeConstants, steady } = network;
  const free = [...bodies.keys()].filter(place => network.isFree(place));

  yield ["time", now => now.time];
  for (const [i, { id }] of bodies.entries()) {
    yield [`temperature:${id}`, now => now.state.temperatures[i]!];
    yield [`max_temperature:${id}`, now => now.state.highest[i]!];
    yield [`min_temperature:${id}`, now => now.state.lowest[i]!];
    if (!network.isFree(i)) continue;
    yield [`capacity:${id}`, () => capacities[i]!];
    const timeConstant = timeConstants.get(id);
    if (timeConstant !== undefined) yield [`time_constant:${id}`, () => timeConstant];
    const settled = steady.get(id);
    if (settled !== undefined) yield [`steady_temperature:${id}`, () => settled];
  }
  for (const [i, { id }] of heaters.entries()) {
    yield [`power:${id}`, now => now.powers[i]!];
    yield [`energy:${id}`, now => now.state.heaterEnergy[i]!];
  }
  for (const [i, { id, conductance }] of paths.entries()) {
    yield [`heat_flow:${id}`, now => now.flows[i]!];
    yield [`heat:${id}`, now => now.state.linkHeat[i]!];
    yield [`resistance:${id}`, () => 1 / conductance];
    yield [`conductance:${id}`, () => conductance];
  }
  for (const place of free) yield [`net_heat:${bodies[place]!.id}`, now => now.gains[place]!];
  for (const [i, { id, threshold }] of sensors.entries()) {
    yield [`reading:${id}`, now => now.state.temperatures[measured[i]!]!];
    if (threshold !== undefined) yield [`reached:${id}`, now => now.state.reached.get(id) ?? -1];
  }

  const mass = sum(free, place => bodies[place]!.mass!);
  const heated: Reading = now => sum(now.state.heaterEnergy, energy => energy);
  const stored: Reading = now =>
    sum(free, i => capacities[i]! * (now.state.temperatures[i]! - bodies[i]!.initial));
  yield ["total_mass", () => mass];
  yield ["max_temperature", now => Math.max(...now.state.highest)];
  yield ["min_temperature", now => Math.min(...now.state.lowest)];
  yield ["heat_loss", now => sum(paths, ({ outward }, i) => outward * now.flows[i]!)];
  yield ["energy_heaters", heated];
  yield ["energy_stored", stored];
  yield ["energy_out", now => now.state.energyOut];
  yield ["energy_error", now => heated(now) - stored(now) - now.state.energyOut];
}

function powerAt({ power, from = 0, until = Number.POSITIVE_INFINITY }: ThermalHeater, t: number) {
  return t >= from && t < until ? power : 0;
}

function sum<T>(items: readonly T[], amount: (item: T, i: number) => number): number {
  return items.reduce((total, item, i) => total + amount(item, i), 0);
}

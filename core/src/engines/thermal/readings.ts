import type { DesignValueMap } from "../../protocol/messages.ts";
import { Readings, roundReading } from "../readings.ts";
import type { ThermalDesign, ThermalHeater } from "./document.ts";
import {
  heatFlow,
  type TemperatureScale,
  type ThermalNetwork,
  type ThermalState,
} from "./network.ts";

/** The part of a thermal network's state that editors draw. */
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

/** A state and the values derived from it. Lists are in the design's order. */
interface Moment {
  state: ThermalState;
  time: number;
  /** Watt of each link, from `a` to `b`. */
  flows: number[];
  /** Watt of each heater. */
  powers: number[];
  /** The net heat into each place in watt. */
  gains: number[];
}

/** Reads a network's states. */
export class ThermalReadings {
  private readonly design: ThermalDesign;
  private readonly network: ThermalNetwork;
  private readonly readings: Readings<Moment>;

  constructor(design: ThermalDesign, network: ThermalNetwork) {
    this.design = design;
    this.network = network;
    this.readings = networkReadings(design, network);
  }

  values(state: ThermalState): DesignValueMap {
    return this.readings.read(this.momentOf(state));
  }

  report(state: ThermalState): ThermalReport {
    const { bodies, links, heaters = [], sensors = [] } = this.design;
    const { time, flows, powers } = this.momentOf(state);
    const { temperatures, reached, scale } = state;
    const report: ThermalReport = {
      kind: "thermal",
      time: roundReading(time),
      temperatures: {},
      flows: {},
      heaters: {},
      reached: {},
      scale: [scale[0], scale[1]],
    };
    bodies.forEach(({ id }, i) => {
      report.temperatures[id] = roundReading(temperatures[i]!);
    });
    links.forEach(({ id }, i) => {
      report.flows[id] = roundReading(flows[i]!);
    });
    heaters.forEach(({ id }, i) => {
      report.heaters[id] = powers[i]!;
    });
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

/** The values that a network reports, in their order. */
function networkReadings(design: ThermalDesign, network: ThermalNetwork): Readings<Moment> {
  const { bodies, heaters = [], sensors = [] } = design;
  const { capacities, paths, measured, timeConstants, steady } = network;
  const free = [...bodies.keys()].filter(place => network.isFree(place));
  const readings = new Readings<Moment>();
  const add = (key: string, read: (now: Moment) => number) =>
    readings.add(key, now => roundReading(read(now)));
  const constant = (key: string, value: number | undefined) => {
    if (value === undefined) return;
    const reported = roundReading(value);
    readings.add(key, () => reported);
  };

  add("time", now => now.time);
  bodies.forEach(({ id }, i) => {
    add(`temperature:${id}`, now => now.state.temperatures[i]!);
    add(`max_temperature:${id}`, now => now.state.highest[i]!);
    add(`min_temperature:${id}`, now => now.state.lowest[i]!);
    if (!network.isFree(i)) return;
    constant(`capacity:${id}`, capacities[i]);
    constant(`time_constant:${id}`, timeConstants.get(id));
    constant(`steady_temperature:${id}`, steady.get(id));
  });
  heaters.forEach(({ id }, i) => {
    add(`power:${id}`, now => now.powers[i]!);
    add(`energy:${id}`, now => now.state.heaterEnergy[i]!);
  });
  paths.forEach(({ id, conductance }, i) => {
    add(`heat_flow:${id}`, now => now.flows[i]!);
    add(`heat:${id}`, now => now.state.linkHeat[i]!);
    constant(`resistance:${id}`, 1 / conductance);
    constant(`conductance:${id}`, conductance);
  });
  for (const place of free) add(`net_heat:${bodies[place]!.id}`, now => now.gains[place]!);
  sensors.forEach(({ id, threshold }, i) => {
    add(`reading:${id}`, now => now.state.temperatures[measured[i]!]!);
    if (threshold !== undefined) add(`reached:${id}`, now => now.state.reached.get(id) ?? -1);
  });

  const heated = (now: Moment) => sum(now.state.heaterEnergy, energy => energy);
  const stored = (now: Moment) =>
    sum(free, i => capacities[i]! * (now.state.temperatures[i]! - bodies[i]!.initial));
  constant(
    "total_mass",
    sum(free, place => bodies[place]!.mass!),
  );
  add("max_temperature", now => Math.max(...now.state.highest));
  add("min_temperature", now => Math.min(...now.state.lowest));
  add("heat_loss", now => sum(paths, ({ outward }, i) => outward * now.flows[i]!));
  add("energy_heaters", heated);
  add("energy_stored", stored);
  add("energy_out", now => now.state.energyOut);
  add("energy_error", now => heated(now) - stored(now) - now.state.energyOut);
  return readings;
}

function powerAt({ power, from = 0, until = Number.POSITIVE_INFINITY }: ThermalHeater, t: number) {
  return t >= from && t < until ? power : 0;
}

function sum<T>(items: readonly T[], amount: (item: T, i: number) => number): number {
  return items.reduce((total, item, i) => total + amount(item, i), 0);
}

/*
 * Converts a run's state to a snapshot and back. Saving labels the values with the ids of their
 * elements; restoring drops the labels and takes the values by position, so the design must list
 * its elements in the same order. Fixed bodies and surroundings are left out of `T` and come from
 * the design again.
 */
import type { ThermalDesign } from "./document.ts";
import type { TemperatureScale, ThermalState } from "./network.ts";

type Pairs = [id: string, value: number][];

/** A run's state as a snapshot keeps it. */
export interface SavedThermalState {
  tick: number;
  /** The free bodies' temperatures. */
  T: number[];
  maxT: Pairs;
  minT: Pairs;
  heaterEnergy: Pairs;
  linkHeat: Pairs;
  energyOut: number;
  reached: Pairs;
  scale: TemperatureScale;
}

export function saveThermalState(design: ThermalDesign, state: ThermalState): SavedThermalState {
  const pairs = (elements: { id: string }[] = [], numbers: readonly number[]): Pairs =>
    elements.map(({ id }, i) => [id, numbers[i]!]);
  // Temperatures of 80, 5 and 20 with the second body fixed give a `T` of 80 and 20.
  return {
    tick: state.tick,
    T: design.bodies.flatMap(({ fixed }, i) => (fixed ? [] : [state.temperatures[i]!])),
    maxT: pairs(design.bodies, state.highest),
    minT: pairs(design.bodies, state.lowest),
    heaterEnergy: pairs(design.heaters, state.heaterEnergy),
    linkHeat: pairs(design.links, state.linkHeat),
    energyOut: state.energyOut,
    reached: [...state.reached],
    scale: state.scale,
  };
}

/** Restores a state of this design. Returns null when it can't be read. */
export function restoreThermalState(design: ThermalDesign, saved: unknown): ThermalState | null {
  // Null or undefined becomes an empty object, which then fails the check of `tick` instead of
  // throwing here.
  const { tick, T, maxT, minT, heaterEnergy, linkHeat, energyOut, reached, scale } = (saved ??
    {}) as SavedThermalState;
  const free = design.bodies.filter(({ fixed }) => !fixed);
  const readable =
    Number.isInteger(tick) &&
    tick >= 0 &&
    isNumbers(T, free.length) &&
    isNumbers(scale, 2) &&
    scale[0]! < scale[1]!;
  if (!readable) return null;

  // Advances only at free bodies; the length check above guarantees a value for each.
  const remaining = T.values();
  const temperatures = design.bodies.map(({ fixed, initial }) =>
    fixed ? initial : remaining.next().value!,
  );
  // The surroundings take the place after the last body.
  if (design.ambient) temperatures.push(design.ambient.temperature);
  const numbers = (pairs: Pairs) => pairs.map(([, value]) => value);
  return {
    tick,
    temperatures,
    highest: numbers(maxT),
    lowest: numbers(minT),
    heaterEnergy: numbers(heaterEnergy),
    linkHeat: numbers(linkHeat),
    energyOut,
    reached: new Map(reached),
    scale,
  };
}

function isNumbers(list: unknown, length: number): list is number[] {
  return Array.isArray(list) && list.length === length && list.every(Number.isFinite);
}

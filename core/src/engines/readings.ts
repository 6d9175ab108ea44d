import type { DesignValueMap } from "../protocol/messages.ts";

/** A number as engines report it: with nine decimals, and never a negative zero. */
export function roundReading(value: number): number {
  return Math.round(value * 1e9) / 1e9 + 0;
}

/** A tick's time in seconds. The tick −1, which means "never", gives −1. */
export function secondsOf(tick: number, dt: number): number {
  return tick < 0 ? -1 : roundReading(tick * dt);
}

/**
 * Reads the values of a run by key. The keys are built once, because every tick has the same ones.
 */
export class Readings<Moment> {
  private readonly keys: string[] = [];
  private readonly readers: ((now: Moment) => number)[] = [];

  /** Of two readers for a key, the later one counts. */
  add(key: string, read: (now: Moment) => number): this {
    this.keys.push(key);
    this.readers.push(read);
    return this;
  }

  /** Adds the readings of a part of each moment. */
  include<Part>(readings: Readings<Part>, part: (now: Moment) => Part): this {
    readings.readers.forEach((read, i) => {
      this.add(readings.keys[i]!, now => read(part(now)));
    });
    return this;
  }

  read(now: Moment): DesignValueMap {
    const { keys, readers } = this;
    const values: DesignValueMap = {};
    for (let i = 0; i < keys.length; i++) values[keys[i]!] = readers[i]!(now);
    return values;
  }
}

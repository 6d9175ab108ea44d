import { roundTo } from "../../protocol/math.ts";
import type { DesignValueMap } from "../../protocol/messages.ts";

/**
 * The values of a run by key. A run reads the same ones at every tick, so the keys are put together
 * once and each map starts as a copy of one that has them all.
 */
export class Readings<Moment> {
  private readonly blank: DesignValueMap = {};
  private readonly readers = new Map<string, (now: Moment) => number>();

  /** A key that is there already keeps its place and gets the new reader. */
  add(key: string, reader: (now: Moment) => number): this {
    this.blank[key] = 0;
    this.readers.set(key, reader);
    return this;
  }

  /** Takes over the readings of something that is a part of each moment. */
  include<Part>(readings: Readings<Part>, part: (now: Moment) => Part): this {
    for (const [key, reader] of readings.readers) this.add(key, now => reader(part(now)));
    return this;
  }

  read(now: Moment): DesignValueMap {
    const values = { ...this.blank };
    for (const [key, reader] of this.readers) values[key] = reader(now);
    return values;
  }
}

/** A tick's time, or −1 for the tick −1 of what never happened. */
export function secondsOf(tick: number, dt: number): number {
  return tick < 0 ? -1 : roundTo(tick * dt, 9);
}

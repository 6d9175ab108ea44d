import { roundTo } from "../../protocol/math.ts";
import type { DesignValueMap } from "../../protocol/messages.ts";

/**
 * The values of a run by key. A run reads the same ones at every tick, so their keys are put
 * together once.
 */
export class Readings<Moment> {
  private readonly readers: [key: string, read: (now: Moment) => number][] = [];

  /** Of two readers for a key, the later one counts. */
  add(key: string, read: (now: Moment) => number): this {
    this.readers.push([key, read]);
    return this;
  }

  /** Takes over the readings of something that is a part of each moment. */
  include<Part>(readings: Readings<Part>, part: (now: Moment) => Part): this {
    for (const [key, read] of readings.readers) this.add(key, now => read(part(now)));
    return this;
  }

  read(now: Moment): DesignValueMap {
    const values: DesignValueMap = {};
    for (const [key, read] of this.readers) values[key] = read(now);
    return values;
  }
}

/** A tick's time, or −1 for the tick −1 of what never happened. */
export function secondsOf(tick: number, dt: number): number {
  return tick < 0 ? -1 : roundTo(tick * dt, 9);
}

import { logicMeasurementIds } from "../../../../core/src/builders/logic/labPack.ts";
import { entryOf } from "../../../../core/src/protocol/entries.ts";
import type { RunSession } from "../../../../core/src/run/session.ts";
import { RunDriver } from "../../stage/runDriver.ts";

const flashTime = 260; // ms

/** A run of the learner's circuit, and the parts that flash because they have counted a clock edge. */
export class LogicRun {
  private readonly edges = new Map<string, number>();
  /** Until when each part flashes, in ms. */
  private readonly flashes = new Map<string, number>();
  private countedTick = 0;
  readonly driver: RunDriver;

  /** `signature` is that of the circuit that runs. */
  constructor(
    readonly session: RunSession,
    readonly signature: string,
  ) {
    this.driver = new RunDriver(session);
  }

  countEdges(now: number): void {
    const { session } = this;
    if (session.tick === this.countedTick) return;
    this.countedTick = session.tick;
    const measured = session.measurements();
    for (const { id, type } of session.pack.logic?.components ?? []) {
      if (type !== "dff" && type !== "clock") continue;
      const { edges, ticks } = logicMeasurementIds;
      const count = entryOf(measured, type === "dff" ? edges(id) : ticks(id)) ?? 0;
      if (count > (this.edges.get(id) ?? 0)) this.flashes.set(id, now + flashTime);
      this.edges.set(id, count);
    }
  }

  flashing(now: number): ReadonlySet<string> {
    for (const [id, until] of this.flashes) if (until <= now) this.flashes.delete(id);
    return new Set(this.flashes.keys());
  }
}

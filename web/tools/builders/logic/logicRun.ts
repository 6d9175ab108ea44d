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
  /** The buttons that were pressed or let go since a tick, and what was done with them afterwards. */
  private readonly buttons = new Map<string, { tick: number; later: (0 | 1)[] }>();
  readonly driver: RunDriver;

  /** `signature` is that of the circuit that runs. */
  constructor(
    readonly session: RunSession,
    readonly signature: string,
  ) {
    this.driver = new RunDriver(session);
  }

  /**
   * Presses a button or lets it go. In a run that goes on, either lasts for at least a step: on a slow
   * device a quick tap comes and goes between two of them.
   */
  setButton(id: string, value: 0 | 1): void {
    const { session } = this;
    const last = this.buttons.get(id);
    if (this.driver.playing && last?.tick === session.tick) {
      last.later.push(value);
      return;
    }
    this.buttons.set(id, { tick: session.tick, later: [] });
    session.setInput(id, value);
  }

  /** Goes on with the buttons after a step. */
  workButtons(): void {
    const { session } = this;
    if (session.state !== "running") return;
    for (const [id, { tick, later }] of this.buttons) {
      if (session.tick <= tick) continue;
      const [next, ...others] = later;
      if (next === undefined) {
        this.buttons.delete(id);
        continue;
      }
      this.buttons.set(id, { tick: session.tick, later: others });
      session.setInput(id, next);
    }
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

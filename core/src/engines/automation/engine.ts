import { describeEngine, lazyMember } from "../../protocol/engine.ts";
import type { StepPayload } from "../../protocol/messages.ts";
import { DesignEngine } from "../designEngine.ts";
import { type ProgramDesign, programLimits } from "./document.ts";
import { ProgramMachine, type ProgramMoment } from "./machine.ts";
import { requireRunLength } from "./refusals.ts";
import { validateProgramDesign } from "./validate.ts";

/** Runs a program with its test and the learner's live inputs. */
export class AutomationEngine extends DesignEngine<ProgramDesign> {
  readonly descriptor = describeEngine({
    engineId: "vornalis.automation",
    dimensions: [2],
    features: [
      "state-machine",
      "timers",
      "counters",
      "comparisons",
      "logic",
      "monitors",
      "live-inputs",
    ],
    limits: {
      maxStates: programLimits.states,
      maxTransitions: programLimits.transitions,
      maxSignals: programLimits.inputs + programLimits.outputs + programLimits.variables,
      maxConditionBlocks: programLimits.conditionNodes,
      maxNesting: programLimits.depth,
      maxOperationsPerTick: programLimits.operationsPerTick,
      maxEvents: programLimits.events,
      maxDurationSeconds: programLimits.duration,
    },
  });
  protected readonly noun = "program";
  protected readonly integrator = "discrete";
  protected readonly integratorRefusal = "a program runs in discrete ticks: integrator 'discrete'";

  // set by `build`, which the frame calls before anything that reads it
  private machine!: ProgramMachine;

  protected override build(design: ProgramDesign) {
    validateProgramDesign(design);
    this.machine = new ProgramMachine(design, this.dt);
    return { bodyCount: 0, ...this.state() };
  }

  protected override advance(ticks: number, { inputs }: StepPayload): void {
    requireRunLength(this.tick + ticks, this.dt, "program");
    for (let i = 0; i < ticks; i++) {
      this.tick++;
      this.machine.step(i === 0 ? inputs : {});
    }
  }

  protected override state() {
    const { machine } = this;
    const { now } = machine;
    const members = {};
    lazyMember(members, "values", () => machine.readings.read(now));
    lazyMember(members, "design", () => machine.report(now));
    return members;
  }

  protected override save(): object {
    return { doc: this.designHash(), machine: this.machine.now };
  }

  protected override restoreSaved(saved: Record<string, unknown>, tick: number): boolean {
    const moment = saved.machine as ProgramMoment | undefined;
    if (saved.doc !== this.designHash() || moment?.tick !== tick) return false;
    this.machine.now = moment;
    this.tick = tick;
    return true;
  }
}

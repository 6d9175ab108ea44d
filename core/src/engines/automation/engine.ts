import { describeEngine, lazyMember } from "../../protocol/engine.ts";
import type { StepPayload } from "../../protocol/messages.ts";
import { RunningDesignEngine } from "../designEngine.ts";
import { type ProgramDesign, programLimits, programLists } from "./document.ts";
import { ProgramMachine, type ProgramMoment } from "./machine.ts";
import { requireRunLength } from "./refusals.ts";
import { validateProgramDesign } from "./validate.ts";

const { inputs, outputs, variables, states, transitions } = programLists;

/** Runs a program with its test and the learner's live inputs. */
export class AutomationEngine extends RunningDesignEngine<ProgramDesign> {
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
      maxStates: states.most,
      maxTransitions: transitions.most,
      maxSignals: inputs.most + outputs.most + variables.most,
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

  // set by `build`, which the base class calls first
  private machine!: ProgramMachine;

  protected override build(design: ProgramDesign) {
    validateProgramDesign(design);
    this.machine = new ProgramMachine(design, this.dt);
    return this.addState({ bodyCount: 0 });
  }

  protected override checkRunLength(ticks: number): void {
    requireRunLength(ticks, this.dt, "program");
  }

  protected override advanceTick(live: StepPayload["inputs"]): void {
    this.machine.step(live);
  }

  protected override addState<Reply extends object>(reply: Reply): Reply {
    const { machine } = this;
    const { now } = machine;
    lazyMember(reply, "values", () => machine.readings.read(now));
    lazyMember(reply, "design", () => machine.report(now));
    return reply;
  }

  protected override saveRun(): object {
    return { machine: this.machine.now };
  }

  protected override restoreRun(saved: Record<string, unknown>, tick: number): boolean {
    const moment = saved.machine as ProgramMoment | undefined;
    if (moment?.tick !== tick) return false;
    this.machine.now = moment;
    return true;
  }
}

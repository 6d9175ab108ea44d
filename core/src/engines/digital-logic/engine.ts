import {
  describeEngine,
  Engine,
  EngineError,
  lazyMember,
  requireIntegrator,
  requireIterations,
  requireTimestep,
} from "../../protocol/engine.ts";
import { roundTo } from "../../protocol/math.ts";
import type { InitPayload, StepPayload } from "../../protocol/messages.ts";
import {
  buildLogicCircuit,
  isBit,
  type LogicCircuit,
  type LogicInput,
  logicLimits,
} from "./circuit.ts";
import type { GateType } from "./ports.ts";

/** Everything that the engine can do for a lesson. */
export const logicFeatures = [
  "digital-logic",
  "bit-signals",
  "input",
  "output",
  "and",
  "or",
  "not",
  "xor",
  "d-flip-flop",
  "clock",
  "timed-inputs",
  "live-inputs",
] as const;

/** The bits of a circuit after a tick, by component id or, for `signals`, "component.port". */
export interface LogicReport {
  signals: Record<string, number>;
  outputs: Record<string, number>;
  inputs: Record<string, number>;
  flipflops: Record<string, number>;
  /** How often flip-flops have taken their input since the start. */
  updates: number;
}

/** The data of a report, which is built when it is first read. */
interface Moment {
  nets: Uint8Array;
  updates: number;
  report?: LogicReport;
}

const noCircuit: LogicCircuit = {
  netNames: [],
  inputs: [],
  clocks: [],
  flipFlops: [],
  outputs: [],
  gates: [],
  schedule: [],
};

/** Simulates one-bit signals in fixed ticks; flip-flops follow the rising edges within a tick. */
export class DigitalLogicEngine extends Engine {
  readonly descriptor = describeEngine({
    engineId: "vornalis.digital-logic",
    dimensions: [],
    domains: ["digital-logic"],
    features: [...logicFeatures],
    limits: logicLimits,
  });
  protected readonly noun = "engine and circuit";
  protected override readonly longestMessage = 500;

  private circuit = noCircuit;
  private maxRounds = 0;
  private nets = new Uint8Array();
  /** By input. */
  private inputBits = new Uint8Array();
  /** By flip-flop: the bit it holds, and its clock at the end of the last round. */
  private stored = new Uint8Array();
  private clockBefore = new Uint8Array();
  private updates = 0;
  /** The first change of the schedule that is still to come. */
  private nextChange = 0;
  private latest: Moment | undefined;

  protected override load({ determinism, logic }: InitPayload) {
    if (!determinism || !logic) {
      throw new EngineError("invalid_argument", "init needs 'logic' and 'determinism'");
    }
    const { integrator, fixedTimestep, solverIterations } = determinism;
    requireIntegrator(integrator, "discrete", "a logic engine needs integrator 'discrete'");
    this.dt = requireTimestep(fixedTimestep);
    const rounds = "rounds of flip-flop updates per tick";
    this.maxRounds = requireIterations(solverIterations, 1, rounds);

    const { components } = logic as LogicInput;
    const circuit = buildLogicCircuit(logic as LogicInput, this.dt);
    this.circuit = circuit;
    this.nets = new Uint8Array(circuit.netNames.length);
    this.inputBits = Uint8Array.from(circuit.inputs, input => input.initial);
    this.stored = Uint8Array.from(circuit.flipFlops, flipFlop => flipFlop.initial);
    this.evaluate();
    this.clockBefore = Uint8Array.from(circuit.flipFlops, ({ clk }) => this.nets[clk]!);
    return this.addState({ bodyCount: 0, componentCount: components.length });
  }

  protected override advance(ticks: number, { inputs = {} }: StepPayload): void {
    const live = Object.entries(inputs).map(([id, value]) => {
      const input = this.circuit.inputs.findIndex(candidate => candidate.id === id);
      if (input < 0) {
        throw new EngineError("invalid_argument", `'${id}' is not an input`, `inputs/${id}`);
      }
      if (!isBit(value)) {
        throw new EngineError("invalid_argument", "an input value is 0 or 1", `inputs/${id}`);
      }
      return { input, value };
    });
    for (let i = 0; i < ticks; i++) this.advanceOne(i === 0 ? live : []);
  }

  private advanceOne(live: { input: number; value: number }[]): void {
    const { schedule, flipFlops } = this.circuit;
    this.tick++;
    while (this.nextChange < schedule.length && schedule[this.nextChange]!.tick <= this.tick) {
      const { input, value } = schedule[this.nextChange++]!;
      this.inputBits[input] = value;
    }
    // live inputs override the schedule
    for (const { input, value } of live) this.inputBits[input] = value;

    for (let round = 0; ; round++) {
      this.evaluate();
      const rising: number[] = [];
      for (let i = 0; i < flipFlops.length; i++) {
        const clock = this.nets[flipFlops[i]!.clk]!;
        if (clock > this.clockBefore[i]!) rising.push(i);
        this.clockBefore[i] = clock;
      }
      if (rising.length === 0) return;
      if (round === this.maxRounds) throw this.endlessClocking();
      // the nets don't change until the next round, so all flip-flops read the same state
      for (const i of rising) this.stored[i] = this.nets[flipFlops[i]!.d]!;
      this.updates += rising.length;
    }
  }

  /** Brings every net up to date with the inputs, the clocks and the stored bits. */
  private evaluate(): void {
    const { nets, circuit } = this;
    const { inputs, clocks, flipFlops, gates } = circuit;
    for (let i = 0; i < inputs.length; i++) nets[inputs[i]!.y] = this.inputBits[i]!;
    for (const { half, y } of clocks) nets[y] = this.tick % (2 * half) >= half ? 1 : 0;
    for (let i = 0; i < flipFlops.length; i++) {
      nets[flipFlops[i]!.q] = this.stored[i]!;
      nets[flipFlops[i]!.nq] = 1 - this.stored[i]!;
    }
    for (const { type, ins, y } of gates) {
      let ones = 0;
      for (let i = 0; i < ins.length; i++) ones += nets[ins[i]!]!;
      nets[y] = gateOutput(type, ones, ins.length);
    }
  }

  private endlessClocking(): EngineError {
    const time = roundTo(this.tick * this.dt, 4);
    return new EngineError(
      "event_limit",
      `at t = ${time} s the flip-flops keep clocking each other (more than ${this.maxRounds} rounds in one time step); a clock input should not depend on its own flip-flop`,
    );
  }

  protected override addState<Reply extends object>(reply: Reply): Reply {
    const { nets, updates, circuit } = this;
    let moment = this.latest;
    if (!moment || moment.updates !== updates || !sameBits(moment.nets, nets)) {
      moment = { nets: nets.slice(), updates };
      this.latest = moment;
    }
    const now = moment;
    lazyMember(reply, "logic", () => {
      now.report ??= reportOf(circuit, now);
      return now.report;
    });
    return reply;
  }

  protected override save(): object {
    const { inputs, flipFlops, schedule } = this.circuit;
    const pairs = (parts: { id: string }[], bits: Uint8Array) =>
      parts.map(({ id }, i) => [id, bits[i]]);
    return {
      tick: this.tick,
      inputs: pairs(inputs, this.inputBits),
      q: pairs(flipFlops, this.stored),
      clk: pairs(flipFlops, this.clockBefore),
      updates: this.updates,
      pending: schedule.length - this.nextChange,
    };
  }

  protected override restoreSaved(saved: Record<string, unknown>, tick: number): boolean {
    const { inputs, flipFlops, schedule } = this.circuit;
    const inputBits = bitsFrom(saved.inputs, inputs);
    const stored = bitsFrom(saved.q, flipFlops);
    const clockBefore = bitsFrom(saved.clk, flipFlops);
    const { updates } = saved;
    if (
      !inputBits ||
      !stored ||
      !clockBefore ||
      saved.tick !== tick ||
      !Number.isInteger(updates)
    ) {
      return false;
    }
    const nextChange = schedule.filter(change => change.tick <= tick).length;
    if (schedule.length - nextChange !== saved.pending) {
      const message = "snapshot does not belong to this circuit's schedule";
      throw new EngineError("invalid_argument", message, "data");
    }
    Object.assign(this, { tick, inputBits, stored, clockBefore, updates, nextChange });
    this.evaluate();
    return true;
  }

  protected override clear(): void {
    this.circuit = noCircuit;
    this.updates = 0;
    this.nextChange = 0;
    this.latest = undefined;
  }
}

/** What a gate makes of its inputs when so many of them are 1. */
function gateOutput(type: GateType, ones: number, inputs: number): number {
  switch (type) {
    case "and":
      return ones === inputs ? 1 : 0;
    case "or":
      return ones > 0 ? 1 : 0;
    case "not":
      return 1 - ones;
    case "xor":
      return ones % 2;
  }
}

function reportOf(circuit: LogicCircuit, { nets, updates }: Moment): LogicReport {
  const { netNames, inputs, outputs, flipFlops } = circuit;
  const report: LogicReport = { signals: {}, outputs: {}, inputs: {}, flipflops: {}, updates };
  for (let i = 0; i < netNames.length; i++) report.signals[netNames[i]!] = nets[i]!;
  for (const { id, a } of outputs) report.outputs[id] = nets[a]!;
  for (const { id, y } of inputs) report.inputs[id] = nets[y]!;
  for (const { id, q } of flipFlops) report.flipflops[id] = nets[q]!;
  return report;
}

function sameBits(a: Uint8Array, b: Uint8Array): boolean {
  for (let i = 0; i < a.length; i++) if (a[i] !== b[i]) return false;
  return true;
}

/** Reads a snapshot's [id, bit] pairs. Returns null unless they name exactly these parts. */
function bitsFrom(pairs: unknown, parts: { id: string }[]): Uint8Array | null {
  if (!Array.isArray(pairs)) return null;
  const byId = new Map<unknown, unknown>(pairs.map(pair => [pair?.[0], pair?.[1]]));
  const bits = parts.map(({ id }) => byId.get(id));
  return byId.size === parts.length && bits.every(isBit) ? Uint8Array.from(bits) : null;
}

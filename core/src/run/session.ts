import { designKinds } from "../designs/installed.ts";
import type { ExperimentDeterminism, StopCondition } from "../documents/experiment.ts";
import type { ResolvedScene } from "../engines/rigid-body/scene.ts";
import { type LessonPack, requiredEngine } from "../lesson/pack.ts";
import type { ClientOptions, EngineClient } from "../protocol/client.ts";
import { VornError } from "../protocol/error.ts";
import {
  apiVersion,
  type BodyState,
  type DesignReport,
  type DesignValueMap,
  type EngineDescriptor,
  type EngineState,
  type InitPayload,
  type JointState,
  type StepPayload,
} from "../protocol/messages.ts";
import { platform } from "../protocol/platform.ts";
import type { EngineRegistry } from "../protocol/registry.ts";
import { finish, type Steps } from "../protocol/steps.ts";
import { RunHistory } from "./history.ts";
import { type LogicSignals, logicSignalValue } from "./logicSignals.ts";
import { type MeasurementValues, measure } from "./measure.ts";
import {
  type ParameterValues,
  resolveCircuit,
  resolveDesignParams,
  resolveLogic,
  resolveMechanism,
  resolveNumber,
  resolveParameters,
  resolveScene,
} from "./resolve.ts";

export type RunState = "idle" | "running" | "stopped";
export type StopReason = StopCondition["type"] | "user";
/** Live input values, 0 or 1 by input id. */
export type LiveInputs = Readonly<Record<string, number>>;
export type BodyPose = Pick<BodyState, "id" | "position" | "rotation">;
export interface DesignState {
  design: DesignReport;
  values: DesignValueMap;
}

/** The record of a stopped run. The same pack, parameters and inputs give the same record. */
export interface RunRecord {
  recordVersion: "0.1";
  apiVersion: string;
  pack: { id: string; version: string; sha256: string };
  engine: { id: string; version: string };
  experiment: string;
  annotations?: object;
  inputEvents?: InputEvent[];
  parameters: ParameterValues;
  determinism: ExperimentDeterminism;
  ticks: number;
  stopReason: StopReason;
  measurements: MeasurementValues;
  finalStateSha256: string;
}

export interface InputEvent {
  /** The tick that the inputs applied to. */
  tick: number;
  inputs: LiveInputs;
}

type ResolvedDocuments = Pick<InitPayload, "circuit" | "mechanism" | "logic" | "design"> & {
  scene?: ResolvedScene;
};

interface ReadyReply {
  bodies?: BodyState[];
  joints?: Record<string, JointState>;
  logic?: LogicSignals;
  design?: DesignReport;
  values?: DesignValueMap;
}

/** A started run, from `start` until `reset`. */
interface Run {
  client: EngineClient;
  descriptor: EngineDescriptor;
  ready: ReadyReply;
  history: RunHistory;
  stops: CompiledStop[];
}

interface CompiledStop {
  type: StopCondition["type"];
  holds(state: EngineState, history: RunHistory): boolean;
}

/**
 * Runs a pack's experiment on its engine, tick by tick, and keeps the state that the pages show. It
 * has no timer: the caller of `step` sets the pace.
 */
export class RunSession {
  readonly pack: LessonPack;
  readonly registry: EngineRegistry;
  readonly validateTraffic: boolean;
  state: RunState = "idle";
  parameters: ParameterValues;
  stopReason: StopReason | null = null;
  /** Set by callers before or during a run, and copied to the run's record. */
  annotations: Record<string, unknown> = {};
  inputEvents: InputEvent[] = [];
  /** The number of ticks done. */
  tick = 0;
  /** Seconds per tick of the last start; 0 before the first. */
  timeStep = 0;
  /** The engine's reply to the last step. */
  lastState: EngineState | null = null;

  private active: Run | undefined;
  private readonly queued = new Map<string, number>();
  private readonly previews = new Map<PreviewedDocument, Preview>();

  constructor(
    pack: LessonPack,
    registry: EngineRegistry,
    values: ParameterValues = {},
    options: ClientOptions = {},
  ) {
    this.pack = pack;
    this.registry = registry;
    this.validateTraffic = options.validateTraffic ?? true;
    this.parameters = resolveParameters(pack, values);
  }

  /** The live inputs that the next step will send. */
  get pending(): LiveInputs {
    return Object.fromEntries(this.queued);
  }

  setParameters(values: ParameterValues): void {
    if (this.state !== "idle") {
      throw invalidState("parameters can only change while idle; call reset() first");
    }
    this.parameters = resolveParameters(this.pack, { ...this.parameters, ...values });
  }

  start(): void {
    if (this.state !== "idle") throw invalidState(`cannot start while ${this.state}`);
    const { experiment, scene } = this.pack;
    const { precision, fixedTimestep } = experiment.determinism;
    const { client, descriptor } = this.createEngine(this.validateTraffic);
    if (!descriptor.precisions.includes(precision)) {
      throw new VornError("ENGINE_FEATURES", `engine does not support precision ${precision}`);
    }
    if (scene.bodies?.length && !descriptor.dimensions.includes(3)) {
      throw new VornError("ENGINE_FEATURES", "engine does not support 3D scenes");
    }
    this.timeStep = fixedTimestep;
    const stops = experiment.stop.map(condition => this.compileStop(condition));
    const documents = this.resolveDocuments();
    if (Object.keys(documents).length === 0) {
      throw new VornError(
        "NOTHING_TO_SIMULATE",
        "the pack has neither rigid bodies, a circuit, a mechanism, a logic circuit nor a design",
      );
    }
    const payload = initPayload(this.pack, documents, this.parameters);
    const ready = client.call<ReadyReply>("init", payload, "ready");

    const history = new RunHistory(this.pack, documents.scene, ready);
    this.active = { client, descriptor, ready, history, stops };
    this.forgetTicks();
    this.state = "running";
  }

  private createEngine(validateTraffic: boolean) {
    return this.registry.create(requiredEngine(this.pack), { validateTraffic });
  }

  private compileStop(condition: StopCondition): CompiledStop {
    const { type } = condition;
    switch (type) {
      case "time": {
        const seconds = resolveNumber(condition.seconds, this.parameters, "stop/seconds");
        // the tolerance keeps rounding errors from adding a tick
        const ticks = Math.ceil(seconds / this.timeStep - 1e-9);
        return { type, holds: ({ tick }) => tick >= ticks };
      }
      case "speed_below":
        return {
          type,
          holds: (_, history) => history.slowedBelow(condition.body, condition.speed),
        };
      case "distance_traveled": {
        const distance = resolveNumber(condition.distance, this.parameters, "stop/distance");
        return { type, holds: (_, history) => history.traveled(condition.body) >= distance };
      }
      case "signal":
        return {
          type,
          holds: ({ logic }) =>
            logicSignalValue(this.pack.logic, logic as LogicSignals, condition.signal) ===
            condition.value,
        };
    }
  }

  private resolveDocuments(): ResolvedDocuments {
    const { scene, circuit, mechanism, logic, design } = this.pack;
    const values = this.parameters;
    return {
      ...(scene.bodies?.length ? { scene: resolveScene(scene, values) } : {}),
      ...(circuit ? { circuit: resolveCircuit(circuit, values) } : {}),
      ...(mechanism ? { mechanism: resolveMechanism(mechanism, values) } : {}),
      ...(logic ? { logic: resolveLogic(logic, values) } : {}),
      ...(design ? { design: resolveDesignParams(design, values) } : {}),
    };
  }

  /**
   * Advances one tick. The run ends when a stop condition holds; the first one in the list is the
   * reason.
   */
  step(): EngineState {
    const run = this.active;
    if (this.state !== "running" || !run) throw invalidState(`cannot step while ${this.state}`);
    const payload: StepPayload = { ticks: 1 };
    if (this.queued.size > 0) {
      payload.inputs = Object.fromEntries(this.queued);
      this.inputEvents.push({ tick: this.tick + 1, inputs: { ...payload.inputs } });
      this.queued.clear();
    }
    const state = run.client.call<EngineState>("step", payload, "state");
    this.tick = state.tick;
    this.lastState = state;
    run.history.observe(state);
    const reached = run.stops.find(stop => stop.holds(state, run.history));
    if (reached) this.finish(reached.type);
    return state;
  }

  /** Steps to the end of the run. Starts it first when it is idle. */
  run(): void {
    finish(this.runSteps());
  }

  /** Like `run`, with a pause every few ticks. */
  *runSteps(ticksWithoutPause = 50): Steps<void> {
    if (this.state === "idle") {
      yield "long";
      this.start();
      // an engine may leave half of its work for the first reading
      yield "long";
    }
    while (this.state === "running") {
      this.step();
      if (this.tick % ticksWithoutPause === 0) yield;
    }
  }

  stop(): void {
    if (this.state !== "running") throw invalidState(`cannot stop while ${this.state}`);
    this.finish("user");
  }

  private finish(reason: StopReason): void {
    this.state = "stopped";
    this.stopReason = reason;
  }

  /** Disposes of the engine and returns to the idle state. Changes the given parameters. */
  reset(values: ParameterValues = {}): void {
    this.active?.client.call("dispose", {}, "ok");
    this.active = undefined;
    this.forgetTicks();
    this.state = "idle";
    if (Object.keys(values).length > 0) this.setParameters(values);
  }

  private forgetTicks(): void {
    this.tick = 0;
    this.stopReason = null;
    this.lastState = null;
    this.inputEvents = [];
    this.queued.clear();
  }

  /** Sets a live input from the next step on. */
  setInput(id: string, value: number): void {
    const { ids, what } = liveInputs(this.pack);
    if (!ids.includes(id)) throw new VornError("INPUT_UNKNOWN", `'${id}' is not ${what}`, id);
    if (value !== 0 && value !== 1) {
      throw new VornError("INPUT_INVALID", "an input value is 0 or 1", id);
    }
    if (this.state !== "running") {
      throw invalidState(
        `inputs change during a run (now ${this.state}); before Start set the parameter instead`,
      );
    }
    this.queued.set(id, value);
  }

  /** Where the bodies are now. */
  bodies(): BodyPose[] {
    if (this.lastState) return this.lastState.bodies ?? [];
    return this.active?.ready.bodies ?? this.preview();
  }

  /** Where the bodies would start with the current parameters. */
  preview(): BodyPose[] {
    const { mechanism, design, scene } = this.pack;
    if (mechanism || design) {
      const ready = this.previewReply(mechanism ? "mechanism" : "design");
      return (ready?.bodies ?? []).map(({ id, position, rotation }) => ({
        id,
        position,
        rotation,
      }));
    }
    if (!scene.bodies?.length) return [];
    return resolveScene(scene, this.parameters).bodies.map(({ id, transform }) => ({
      id,
      position: transform.position,
      rotation: transform.rotation.quaternion,
    }));
  }

  /** The logic circuit's signals now, or as they would start. */
  logicState(): LogicSignals | null {
    if (!this.pack.logic) return null;
    const now = (this.lastState?.logic as LogicSignals | undefined) ?? this.active?.ready.logic;
    return now ?? this.previewReply("logic")?.logic ?? null;
  }

  /** The design's report and values now, or as they would start. */
  designState(): DesignState | null {
    if (!this.pack.design) return null;
    const reported = [this.lastState, this.active?.ready].find(reply => reply?.design);
    const reply = reported ?? this.previewReply("design");
    return reply?.design ? { design: reply.design, values: reply.values ?? {} } : null;
  }

  /**
   * Returns an engine's reply to loading only this document with the current parameters, or null
   * when it refuses. Cached until the parameters change, because the pages ask on every frame.
   */
  private previewReply(document: PreviewedDocument): ReadyReply | null {
    const parameters = JSON.stringify(this.parameters);
    const known = this.previews.get(document);
    if (known?.parameters === parameters) return known.reply;
    const reply = this.loadOnce(document);
    this.previews.set(document, { parameters, reply });
    return reply;
  }

  private loadOnce(document: PreviewedDocument): ReadyReply | null {
    try {
      const resolved = this.resolveDocuments()[document];
      const { client } = this.createEngine(false);
      const payload = initPayload(this.pack, { [document]: resolved }, this.parameters);
      const reply = client.call<ReadyReply>("init", payload, "ready");
      client.call("dispose", {}, "ok");
      return reply;
    } catch (refusal) {
      // the learner sees the same refusal at Start; until then there is nothing to draw
      if (refusal instanceof VornError) return null;
      throw refusal;
    }
  }

  measurements(): MeasurementValues {
    const { lastState: state, active: run } = this;
    if (!state || !run) throw invalidState("no step has been taken yet");
    return Object.fromEntries(
      this.pack.experiment.measurements.map(measurement => [
        measurement.id,
        measure(measurement, this.pack, state, run.history, this.timeStep),
      ]),
    );
  }

  record(): RunRecord {
    const { pack, active: run, stopReason } = this;
    if (this.state !== "stopped" || !run || !stopReason) {
      throw invalidState("a run record exists only for a stopped run");
    }
    const measurements = this.measurements();
    const { manifest, sha256, experiment } = pack;
    const { engineId, engineVersion } = run.descriptor;
    return {
      recordVersion: "0.1",
      apiVersion,
      pack: { id: manifest.id, version: manifest.version, sha256 },
      engine: { id: engineId, version: engineVersion },
      experiment: experiment.id,
      ...(Object.keys(this.annotations).length > 0 ? { annotations: this.annotations } : {}),
      ...(this.inputEvents.length > 0 ? { inputEvents: this.inputEvents } : {}),
      parameters: this.parameters,
      determinism: experiment.determinism,
      ticks: this.tick,
      stopReason,
      measurements,
      finalStateSha256: stateSha256(this.lastState),
    };
  }
}

/** Builds the request that loads resolved documents into a pack's engine. */
export function initPayload(
  { manifest, sha256, experiment }: LessonPack,
  documents: ResolvedDocuments,
  parameters: ParameterValues,
): InitPayload {
  const { fixedTimestep, integrator, solverIterations, seed, precision } = experiment.determinism;
  return {
    packId: manifest.id,
    packSha256: sha256,
    ...documents,
    parameters,
    determinism: { fixedTimestep, integrator, solverIterations, seed, precision },
  };
}

/** The inputs that a learner sets during a run, and what each is, for the refusal of any other. */
function liveInputs({ design, logic }: LessonPack): { ids: readonly string[]; what: string } {
  const ofProgram = design && designKinds.get(design.kind)?.liveInputs?.(design);
  if (ofProgram) return { ids: ofProgram, what: "a bool or event input of the program" };
  const inputs = logic?.components.filter(({ type }) => type === "input") ?? [];
  return { ids: inputs.map(({ id }) => id), what: "an input of the logic circuit" };
}

type PreviewedDocument = "mechanism" | "logic" | "design";

interface Preview {
  /** As JSON. */
  parameters: string;
  reply: ReadyReply | null;
}

function invalidState(message: string): VornError {
  return new VornError("INVALID_STATE", message);
}

/** `JSON.stringify` leaves out the members that the state lacks. */
function stateSha256(state: EngineState | null): string {
  const { tick, time, bodies, circuit, joints, logic, design, values } = state ?? {};
  return platform().sha256Hex(
    JSON.stringify({ tick, time, bodies, circuit, joints, logic, design, values }),
  );
}

import { base64Decode, base64Encode, decodeUtf8, encodeUtf8 } from "./bytes.ts";
import { clientErrorCode, messageOf, VornError } from "./error.ts";
import {
  apiVersion,
  type Determinism,
  type EngineDescriptor,
  type EngineMessage,
  type EngineSnapshot,
  type EngineState,
  type InitPayload,
  type MessageEngine,
  type ReplyType,
  type StepPayload,
} from "./messages.ts";
import { platform } from "./platform.ts";
import type { Reason, Refusal } from "./refusal.ts";

/** An engine's refusal. `handle` turns it into an error reply. */
export class EngineError extends Error {
  override readonly name = "EngineError";
  readonly code: string;
  /** Where in the request the fault lies, as member names joined by "/"; may be empty. */
  readonly path: string;
  /** The reason by name, where pages have a text for it. */
  readonly why: Reason | undefined;

  constructor(code: string, message: string, path = "", why?: Reason) {
    super(message);
    this.code = code;
    this.path = path;
    this.why = why;
  }
}

/** What anything that was thrown refuses. An engine's code is written as its client writes it. */
export function refusalFrom(thrown: unknown): Refusal {
  const message = messageOf(thrown);
  if (thrown instanceof VornError) return { code: thrown.code, message, why: thrown.why };
  if (!(thrown instanceof EngineError)) return { message };
  return { code: clientErrorCode(thrown.code), message, why: thrown.why };
}

/** The members of a descriptor that differ between engines. */
export type DescriptorParts = Pick<
  EngineDescriptor,
  "engineId" | "dimensions" | "features" | "limits"
> & {
  domains?: string[];
};

export const engineVersion = "0.1.0";

export function describeEngine(parts: DescriptorParts): EngineDescriptor {
  return {
    engineId: parts.engineId,
    engineVersion,
    dimensions: parts.dimensions,
    ...(parts.domains ? { domains: parts.domains } : {}),
    features: parts.features,
    deterministic: true,
    precisions: ["float64"],
    limits: parts.limits,
  };
}

/**
 * Base class of all engines. It handles the message envelope, the checks of every request and the
 * snapshot's encoding. An engine adds its model, its tick and the members of its state.
 */
export abstract class Engine implements MessageEngine {
  abstract readonly descriptor: EngineDescriptor;
  /** Names what a snapshot belongs to, for the refusal of a foreign one. */
  protected abstract readonly noun: string;
  /** Error messages are cut to this length; `internal` ones always to 400. */
  protected readonly longestMessage: number = Number.POSITIVE_INFINITY;

  protected ready = false;
  protected tick = 0;
  /** Seconds per tick. */
  protected dt = 0;

  /**
   * Checks the whole payload, sets `dt` and builds the model at tick 0. Returns the members of the
   * ready reply besides `tick`, with `bodyCount` first.
   */
  protected abstract load(payload: InitPayload): { bodyCount: number };
  /** Advances `ticks` whole ticks and updates `tick`. */
  protected abstract advance(ticks: number, payload: StepPayload): void;
  /** Adds the state's members besides `tick` and `time` to a reply, and returns it. */
  protected abstract addState<Reply extends object>(reply: Reply): Reply;
  /** The snapshot's members after `engine` and `version`, `tick` included where the engine has it. */
  protected abstract save(): object;
  /**
   * Restores a snapshot's content. Returns false, and changes nothing, when it belongs to another
   * model or another tick.
   */
  protected abstract restoreSaved(saved: Record<string, unknown>, tick: number): boolean;
  /** Drops the model. */
  protected abstract clear(): void;

  handle(request: unknown): EngineMessage {
    const { apiVersion: version, id, type, payload } = (request ?? {}) as Partial<EngineMessage>;
    try {
      if (version !== apiVersion) {
        throw new EngineError(
          "unsupported_api_version",
          `engine speaks API ${apiVersion}, got ${version}`,
        );
      }
      const [replyType, answer] = this.answer(String(type), payload ?? {});
      return { apiVersion, id: id as number, type: replyType, payload: answer };
    } catch (thrown) {
      const replyId = Number.isInteger(id) && (id as number) >= 0 ? (id as number) : 0;
      return { apiVersion, id: replyId, type: "error", payload: this.errorPayload(thrown) };
    }
  }

  private answer(type: string, payload: object): [ReplyType, object] {
    switch (type) {
      case "describe":
        return ["descriptor", this.descriptor];
      case "init":
        return ["ready", this.init(payload as InitPayload)];
      case "step":
        return ["state", this.step(payload as StepPayload)];
      case "snapshot":
        return ["snapshotData", this.snapshot()];
      case "restore":
        this.restore(payload as EngineSnapshot);
        return ["ok", {}];
      case "dispose":
        this.drop();
        return ["ok", {}];
      default:
        throw new EngineError("invalid_argument", `unknown request type '${type}'`);
    }
  }

  private init(payload: InitPayload): object {
    this.drop();
    try {
      const ready = this.load(payload);
      this.ready = true;
      return addMembers({ bodyCount: ready.bodyCount, tick: 0 }, ready);
    } catch (thrown) {
      this.drop();
      throw thrown;
    }
  }

  private step(payload: StepPayload): EngineState {
    this.requireReady("step");
    const { ticks } = payload;
    if (!Number.isInteger(ticks) || ticks < 1 || ticks > 1000) {
      throw new EngineError("invalid_argument", "ticks must be an integer in [1, 1000]", "ticks");
    }
    this.advance(ticks, payload);
    return this.addState({ tick: this.tick, time: this.tick * this.dt });
  }

  private snapshot(): EngineSnapshot {
    this.requireReady("snapshot");
    const text = JSON.stringify({
      engine: this.descriptor.engineId,
      version: engineVersion,
      ...this.save(),
    });
    return {
      tick: this.tick,
      stateSha256: platform().sha256Hex(text),
      data: base64Encode(encodeUtf8(text)),
    };
  }

  private restore(snapshot: EngineSnapshot): void {
    this.requireReady("restore");
    let text: string;
    try {
      text = decodeUtf8(base64Decode(snapshot.data));
    } catch {
      throw new EngineError("invalid_argument", "snapshot data is not valid base64", "data");
    }
    if (platform().sha256Hex(text) !== snapshot.stateSha256) {
      throw new EngineError(
        "invalid_argument",
        "snapshot hash does not match its data",
        "stateSha256",
      );
    }
    let saved: Record<string, unknown>;
    try {
      saved = JSON.parse(text);
    } catch {
      throw new EngineError("invalid_argument", "snapshot data is not readable", "data");
    }
    const own = saved?.engine === this.descriptor.engineId && saved.version === engineVersion;
    if (!own) throw new EngineError("invalid_argument", this.foreignSnapshot(), "data");
    if (!this.restoreSaved(saved, snapshot.tick)) {
      throw new EngineError(
        "invalid_argument",
        `snapshot does not belong to this ${this.noun}`,
        "data",
      );
    }
  }

  /** The message for a snapshot that another engine or version wrote. */
  protected foreignSnapshot(): string {
    return `snapshot does not belong to this ${this.noun}`;
  }

  private requireReady(request: string): void {
    if (!this.ready) {
      throw new EngineError("not_initialized", `send 'init' before '${request}'`);
    }
  }

  private drop(): void {
    this.ready = false;
    this.tick = 0;
    this.clear();
  }

  private errorPayload(thrown: unknown): object {
    if (!(thrown instanceof EngineError)) {
      return { code: "internal", message: messageOf(thrown).slice(0, 400) };
    }
    const { code, path, why } = thrown;
    return {
      code,
      message: thrown.message.slice(0, this.longestMessage),
      ...(path === "" ? {} : { path }),
      ...(why ? { why } : {}),
    };
  }
}

/**
 * Gives `target` a member that is computed when it is first read, so that a run that shows only its
 * last tick doesn't pay for the reports of the others. `compute` must capture the values of its own
 * tick, because the engine may have advanced by then.
 */
export function lazyMember<K extends string, V extends object>(
  target: object,
  name: K,
  compute: () => V,
): asserts target is { [key in K]: V } {
  let value: V | undefined;
  const { place, get } = lazyReader(name);
  Object.defineProperty(target, place, { value: () => (value ??= compute()) });
  Object.defineProperty(target, name, { enumerable: true, get });
}

/** Like `Object.assign`, but leaves members that are computed when read for their first reader. */
export function addMembers<Target extends object>(target: Target, source: object): Target {
  return Object.defineProperties(target, Object.getOwnPropertyDescriptors(source));
}

interface LazyReader {
  /** Where each object keeps the function that computes its member. */
  readonly place: symbol;
  get(): unknown;
}

const lazyReaders = new Map<string, LazyReader>();

/**
 * The getter that all objects share for a lazy member. A browser would keep a getter of the object's
 * own until its next full collection, and with it the whole tick.
 */
function lazyReader(name: string): LazyReader {
  const known = lazyReaders.get(name);
  if (known) return known;
  const place = Symbol(name);
  const reader = {
    place,
    get(this: { readonly [place: symbol]: () => unknown }) {
      return this[place]?.();
    },
  };
  lazyReaders.set(name, reader);
  return reader;
}

/** Refuses a time step outside the range of the engines that step in real time. */
export function requireTimestep(dt: number): number {
  if (!Number.isFinite(dt) || dt < 0.0001 || dt > 0.02) {
    throw new EngineError(
      "invalid_argument",
      "fixedTimestep must be within [0.0001, 0.02]",
      "determinism/fixedTimestep",
    );
  }
  return dt;
}

/** `refusal` is the engine's own sentence for a foreign integrator. */
export function requireMethod(
  { precision, integrator }: Determinism,
  own: string,
  refusal: string,
): void {
  if (precision !== "float64") {
    throw new EngineError(
      "unsupported_feature",
      "this engine computes in float64 only",
      "determinism/precision",
    );
  }
  requireIntegrator(integrator, own, refusal);
}

export function requireIntegrator(integrator: string, own: string, refusal: string): void {
  if (integrator !== own) {
    throw new EngineError("unsupported_feature", refusal, "determinism/integrator");
  }
}

/** Refuses a number of solver iterations outside the engine's range; `meaning` is what they count. */
export function requireIterations(iterations: number, fewest: number, meaning: string): number {
  if (!Number.isInteger(iterations) || iterations < fewest || iterations > 100) {
    throw new EngineError(
      "invalid_argument",
      `solverIterations (${meaning}) must be within [${fewest}, 100]`,
      "determinism/solverIterations",
    );
  }
  return iterations;
}

/** Whether a value can be the id of a component, node, link or joint of a document. */
export function isIdentifier(id: unknown): id is string {
  return typeof id === "string" && /^[a-z][a-z0-9_]*$/.test(id);
}

export function isFiniteNumber(value: unknown): value is number {
  return Number.isFinite(value);
}

import type { Quaternion, Vector3 } from "./math.ts";
import type { JsonSchema } from "./platform.ts";

export const apiVersion = "0.1";

export type RequestType = "describe" | "init" | "step" | "snapshot" | "restore" | "dispose";
export type ReplyType = "descriptor" | "ready" | "state" | "snapshotData" | "ok" | "error";

export interface EngineMessage {
  apiVersion: string;
  id: number;
  type: string;
  payload: object;
}

export interface EngineDescriptor {
  engineId: string;
  engineVersion: string;
  dimensions: number[];
  domains?: string[];
  features: string[];
  deterministic: true;
  precisions: string[];
  limits: Record<string, number>;
}

/** The engine that a pack needs: its id, its range of versions and its features. */
export interface EngineRequirement {
  id: string;
  min: string;
  maxExclusive: string;
  features?: string[];
}

export interface Determinism {
  /** Seconds per tick. */
  fixedTimestep: number;
  integrator: string;
  solverIterations: number;
  seed: number;
  precision: string;
}

/**
 * The request that loads a model into an engine. The documents are the resolved ones, without any
 * parameter reference; each engine reads the one it needs and casts it to its own input type.
 */
export interface InitPayload {
  packId: string;
  packSha256: string;
  scene?: object;
  circuit?: object;
  mechanism?: object;
  logic?: object;
  design?: object;
  parameters: Record<string, number>;
  determinism: Determinism;
}

export interface StepPayload {
  ticks: number;
  /** Live input values, 0 or 1 by input id. */
  inputs?: Record<string, number>;
}

export interface BodyState {
  id: string;
  position: Vector3;
  rotation: Quaternion;
  linearVelocity: Vector3;
  angularVelocity: Vector3;
  sleeping?: boolean;
}

/** Radians for a joint that turns, metres for one that slides, and their rates. */
export interface JointState {
  position: number;
  velocity: number;
  acceleration: number;
}

/** A design engine's values by key, which is a name or "name:id". */
export type DesignValueMap = Record<string, number>;

/** A design engine's report for editors and drawings. Each kind has its own type. */
export type DesignReport = object;

export interface EngineState {
  tick: number;
  time: number;
  bodies?: BodyState[];
  events?: object[];
  circuit?: object;
  joints?: Record<string, JointState>;
  logic?: object;
  design?: DesignReport;
  values?: DesignValueMap;
}

export interface EngineSnapshot {
  tick: number;
  stateSha256: string;
  data: string;
}

/** Whatever can answer engine messages; it never throws. */
export interface MessageEngine {
  handle(request: unknown): EngineMessage;
}

/**
 * Covers only the envelope. Engines check their payloads themselves, with better messages, and
 * checking every message must stay cheap.
 */
export const engineApiSchema: JsonSchema = {
  type: "object",
  required: ["apiVersion", "id", "type", "payload"],
  additionalProperties: false,
  properties: {
    apiVersion: { const: apiVersion },
    id: { type: "integer", minimum: 0 },
    type: {
      enum: [
        "describe",
        "init",
        "step",
        "snapshot",
        "restore",
        "dispose",
        "descriptor",
        "ready",
        "state",
        "snapshotData",
        "ok",
        "error",
      ],
    },
    payload: { type: "object" },
  },
};

import { clientErrorCode, VornError } from "./error.ts";
import {
  apiVersion,
  type EngineMessage,
  type MessageEngine,
  type ReplyType,
  type RequestType,
} from "./messages.ts";
import type { Reason } from "./refusal.ts";
import { loadSchema, validateJson } from "./schema.ts";

export interface ClientOptions {
  /** Whether to check requests and replies against the protocol schema; true by default. */
  validateTraffic?: boolean;
}

/** Sends requests to one engine instance and throws its error replies as `VornError`. */
export class EngineClient {
  readonly engine: MessageEngine;
  nextId = 1;
  readonly validateTraffic: boolean;

  constructor(engine: MessageEngine, options: ClientOptions = {}) {
    loadSchema("engine-api");
    this.engine = engine;
    this.validateTraffic = options.validateTraffic ?? true;
  }

  /**
   * Returns the payload of the reply. Throws a `VornError` for any other than the expected reply.
   */
  call<T>(type: RequestType, payload: object, expected: ReplyType): T {
    const request: EngineMessage = { apiVersion, id: this.nextId++, type, payload };
    if (this.validateTraffic) checkEngineMessage(request, "Core");
    const reply = this.engine.handle(request);
    if (this.validateTraffic) checkEngineMessage(reply, "engine");
    if (reply.type === "error") {
      const { code, message, path, why } = reply.payload as {
        code: string;
        message: string;
        path?: string;
        why?: Reason;
      };
      throw new VornError(clientErrorCode(code), message, path ?? "", why);
    }
    if (reply.id !== request.id) {
      throw new VornError(
        "ENGINE_PROTOCOL",
        `reply id ${reply.id} does not answer request ${request.id}`,
      );
    }
    if (reply.type !== expected) {
      throw new VornError(
        "ENGINE_PROTOCOL",
        `expected '${expected}', engine answered '${reply.type}'`,
      );
    }
    return reply.payload as T;
  }
}

/** Turns the code of a `VornError` from the client back into the engine's own code. */
export function engineErrorCode(code: string): string {
  return code.replace(/^ENGINE_/, "").toLowerCase();
}

/** Refuses a message that does not follow the protocol; `sender` is named in the error message. */
export function checkEngineMessage(message: unknown, sender: "Core" | "engine"): void {
  const [error] = validateJson(message, loadSchema("engine-api"));
  if (error) {
    throw new VornError(
      "ENGINE_PROTOCOL",
      `${sender} sent a non-conforming message: ${error.message}`,
      error.pointer,
    );
  }
}

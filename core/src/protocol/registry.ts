import { type ClientOptions, EngineClient } from "./client.ts";
import { VornError } from "./error.ts";
import type { EngineDescriptor, EngineRequirement, MessageEngine } from "./messages.ts";
import { versionInRange } from "./versions.ts";

export type EngineFactory = () => MessageEngine;

/** The engines compiled into the application. None can be added once the registry is sealed. */
export class EngineRegistry {
  private readonly factories = new Map<string, EngineFactory>();
  private sealed = false;

  register(id: string, factory: EngineFactory): this {
    if (this.sealed) {
      throw new VornError(
        "REGISTRY_SEALED",
        "the registry is sealed; engines can only be registered at startup",
      );
    }
    if (typeof factory !== "function") {
      throw new VornError(
        "REGISTRY_INVALID",
        "factory must be a function compiled into the application",
      );
    }
    if (this.factories.has(id)) {
      throw new VornError("REGISTRY_DUPLICATE", `engine '${id}' is already registered`);
    }
    this.factories.set(id, factory);
    return this;
  }

  seal(): this {
    this.sealed = true;
    return this;
  }

  ids(): string[] {
    return [...this.factories.keys()].sort();
  }

  /** Creates an engine that meets the requirement. The caller sends `dispose` after a run. */
  create(
    requirement: EngineRequirement,
    options: ClientOptions = {},
  ): { client: EngineClient; descriptor: EngineDescriptor } {
    const factory = this.factories.get(requirement.id);
    if (!factory) {
      const installed = this.ids().join(", ") || "none";
      throw new VornError(
        "ENGINE_NOT_INSTALLED",
        `engine '${requirement.id}' is not installed (installed: ${installed})`,
      );
    }
    const client = new EngineClient(factory(), options);
    const descriptor = client.call<EngineDescriptor>("describe", {}, "descriptor");
    const { engineId, engineVersion, features } = descriptor;
    if (engineId !== requirement.id) {
      throw new VornError(
        "ENGINE_PROTOCOL",
        `registered as '${requirement.id}' but describes itself as '${engineId}'`,
      );
    }
    if (!versionInRange(engineVersion, requirement.min, requirement.maxExclusive)) {
      throw new VornError(
        "ENGINE_VERSION",
        `engine ${engineId} ${engineVersion} is outside the required range [${requirement.min}, ${requirement.maxExclusive})`,
      );
    }
    const lacking = (requirement.features ?? []).filter(feature => !features.includes(feature));
    if (lacking.length > 0) {
      throw new VornError(
        "ENGINE_FEATURES",
        `engine ${engineId} lacks required features: ${lacking.join(", ")}`,
      );
    }
    return { client, descriptor };
  }
}

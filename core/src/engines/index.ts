import { EngineRegistry } from "../protocol/registry.ts";

/** A sealed registry with all engines of the laboratory. */
export function createEngineRegistry(): EngineRegistry {
  const registry = new EngineRegistry();
  return registry.seal();
}

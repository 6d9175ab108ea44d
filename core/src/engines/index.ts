import { EngineRegistry } from "../protocol/registry.ts";
import { DigitalLogicEngine } from "./digital-logic/engine.ts";
import { DcCircuitEngine } from "./electrical-dc/engine.ts";
import { KinematicsEngine } from "./kinematics/engine.ts";
import { RigidBodyEngine } from "./rigid-body/engine.ts";
import { StructuresEngine } from "./structures/engine.ts";

/** A sealed registry with all engines of the laboratory. */
export function createEngineRegistry(): EngineRegistry {
  const registry = new EngineRegistry();
  registry.register("vornalis.rigid-body", () => new RigidBodyEngine());
  registry.register("vornalis.electrical-dc", () => new DcCircuitEngine());
  registry.register("vornalis.kinematics", () => new KinematicsEngine());
  registry.register("vornalis.digital-logic", () => new DigitalLogicEngine());
  registry.register("vornalis.structures", () => new StructuresEngine());
  return registry.seal();
}

import { type DesignEngineId, designEngine, designEngines } from "../designs/installed.ts";
import { DigitalLogicEngine } from "../engines/digital-logic/engine.ts";
import { DcCircuitEngine } from "../engines/electrical-dc/engine.ts";
import { KinematicsEngine } from "../engines/kinematics/engine.ts";
import { RigidBodyEngine } from "../engines/rigid-body/engine.ts";
import { EngineRegistry } from "../protocol/registry.ts";

const engines = {
  "vornalis.rigid-body": () => new RigidBodyEngine(),
  "vornalis.electrical-dc": () => new DcCircuitEngine(),
  "vornalis.kinematics": () => new KinematicsEngine(),
  "vornalis.digital-logic": () => new DigitalLogicEngine(),
};

export type EngineId = keyof typeof engines | DesignEngineId;

/** A sealed registry with all engines of the laboratory. */
export function createEngineRegistry(): EngineRegistry {
  const registry = new EngineRegistry();
  for (const [id, factory] of Object.entries(engines)) registry.register(id, factory);
  for (const [kind, id] of designEngines) registry.register(id, designEngine(kind));
  return registry.seal();
}

/*
 * Ties each engine id to a factory and hands out registries filled from that table. Every call of
 * `createEngineRegistry` builds a new registry, registers the factories in it and seals it before
 * returning it.
 */
import { EngineRegistry } from "../protocol/registry.ts";
import { AutomationEngine } from "./automation/engine.ts";
import { ControlSystemsEngine } from "./control-systems/engine.ts";
import { DigitalLogicEngine } from "./digital-logic/engine.ts";
import { DcCircuitEngine } from "./electrical-dc/engine.ts";
import { FluidNetworksEngine } from "./fluid-networks/engine.ts";
import { KinematicsEngine } from "./kinematics/engine.ts";
import { OpticsEngine } from "./optics/engine.ts";
import { PcbEngine } from "./pcb-design/engine.ts";
import { RigidBodyEngine } from "./rigid-body/engine.ts";
import { RoboticsEngine } from "./robotics/engine.ts";
import { StructuresEngine } from "./structures/engine.ts";
import { ThermalEngine } from "./thermal/engine.ts";

/**
 * The keys are the ids under which engines are registered. The values are functions, so loading
 * this module constructs no engine.
 */
const engines = {
  "vornalis.rigid-body": () => new RigidBodyEngine(),
  "vornalis.electrical-dc": () => new DcCircuitEngine(),
  "vornalis.kinematics": () => new KinematicsEngine(),
  "vornalis.digital-logic": () => new DigitalLogicEngine(),
  "vornalis.pcb-design": () => new PcbEngine(),
  "vornalis.structures": () => new StructuresEngine(),
  "vornalis.automation": () => new AutomationEngine(),
  "vornalis.robotics": () => new RoboticsEngine(),
  "vornalis.thermal": () => new ThermalEngine(),
  "vornalis.optics": () => new OpticsEngine(),
  "vornalis.fluid-networks": () => new FluidNetworksEngine(),
  "vornalis.control-systems": () => new ControlSystemsEngine(),
};

/**
 * Derived from the table's keys, so a new entry extends the type by itself and a renamed one
 * breaks callers at compile time.
 */
export type EngineId = keyof typeof engines;

/** A sealed registry with all engines of the laboratory. */
export function createEngineRegistry(): EngineRegistry {
  const registry = new EngineRegistry();
  // Passes the factory on uncalled; registration has to be finished before `seal`.
  for (const [id, factory] of Object.entries(engines)) registry.register(id, factory);
  return registry.seal();
}

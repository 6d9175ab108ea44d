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

/** A sealed registry with all engines of the laboratory. */
export function createEngineRegistry(): EngineRegistry {
  const registry = new EngineRegistry();
  registry.register("vornalis.rigid-body", () => new RigidBodyEngine());
  registry.register("vornalis.electrical-dc", () => new DcCircuitEngine());
  registry.register("vornalis.kinematics", () => new KinematicsEngine());
  registry.register("vornalis.digital-logic", () => new DigitalLogicEngine());
  registry.register("vornalis.pcb-design", () => new PcbEngine());
  registry.register("vornalis.structures", () => new StructuresEngine());
  registry.register("vornalis.automation", () => new AutomationEngine());
  registry.register("vornalis.robotics", () => new RoboticsEngine());
  registry.register("vornalis.thermal", () => new ThermalEngine());
  registry.register("vornalis.optics", () => new OpticsEngine());
  registry.register("vornalis.fluid-networks", () => new FluidNetworksEngine());
  registry.register("vornalis.control-systems", () => new ControlSystemsEngine());
  return registry.seal();
}

import type { CircuitComponent } from "../../documents/circuit.ts";
import { EngineError, isFiniteNumber, isIdentifier } from "../../protocol/engine.ts";

/** A circuit as the engine takes it: without parameter references, nodes by their ids alone. */
export interface ResolvedCircuit {
  ground: string;
  nodes: string[];
  components: CircuitComponent<number>[];
}

/** One component between two nodes, given by their index. */
export interface Branch {
  id: string;
  type: CircuitComponent["type"];
  /** The node of the first port (`p` or `a`). */
  u: number;
  /** The node of the second port (`n` or `b`). */
  v: number;
  /** A source's voltage; 0 for everything else. */
  voltage: number;
  /** 0 for everything but a resistor. */
  resistance: number;
  /** False only for an open switch. */
  conducting: boolean;
}

export const circuitLimits = { maxNodes: 64, maxComponents: 128 };

/** The values that components may have, in ohm and volt. */
export const resistanceRange = [1e-6, 1e12] as const;
export const voltageRange = [-1e6, 1e6] as const;

/** Checks an untrusted circuit and turns it into branches between numbered nodes. */
export function readCircuit(circuit: Partial<ResolvedCircuit>): {
  branches: Branch[];
  nodes: string[];
  ground: number;
} {
  const { ground, nodes, components } = circuit;
  if (!Array.isArray(nodes) || !Array.isArray(components) || typeof ground !== "string") {
    throw new EngineError("invalid_circuit", "circuit needs ground, nodes and components");
  }
  const { maxNodes, maxComponents } = circuitLimits;
  if (nodes.length > maxNodes) {
    throw new EngineError("limit_exceeded", `more than ${maxNodes} nodes`, "nodes");
  }
  if (components.length > maxComponents) {
    throw new EngineError("limit_exceeded", `more than ${maxComponents} components`, "components");
  }

  const nodeIndex = new Map<string, number>();
  nodes.forEach((node, i) => {
    if (!isIdentifier(node) || nodeIndex.has(node)) {
      const message = "node ids must be unique lowercase identifiers";
      throw new EngineError("invalid_circuit", message, `nodes/${i}`);
    }
    nodeIndex.set(node, i);
  });
  const groundIndex = nodeIndex.get(ground);
  if (groundIndex === undefined) {
    throw new EngineError("invalid_circuit", `ground node '${ground}' is not declared`, "ground");
  }

  const ids = new Set<string>();
  const branches = components.map((component, i) => {
    const path = `components/${i}`;
    const id: unknown = component?.id;
    if (!isIdentifier(id) || ids.has(id)) {
      const message = "component ids must be unique lowercase identifiers";
      throw new EngineError("invalid_circuit", message, path);
    }
    ids.add(id);
    return readComponent(component, nodeIndex, path);
  });

  const used = new Set(branches.flatMap(({ u, v }) => [u, v]));
  const unused = nodes.filter((_, i) => !used.has(i));
  if (unused.length > 0) {
    const message = `node(s) not connected to any component: ${unused.join(", ")}`;
    throw new EngineError("unconnected_node", message, "nodes");
  }
  return { branches, nodes, ground: groundIndex };
}

function readComponent(
  component: CircuitComponent<number>,
  nodeIndex: ReadonlyMap<string, number>,
  path: string,
): Branch {
  const { id, type } = component;
  if (!["voltage-source", "resistor", "wire", "switch"].includes(type)) {
    const message = `component type '${type}' is not supported`;
    throw new EngineError("unsupported_feature", message, `${path}/type`);
  }

  const [first, second] = type === "voltage-source" ? ["p", "n"] : ["a", "b"];
  const ports = new Map<string, unknown>(Object.entries(component.ports ?? {}));
  const ends = [first!, second!].map(port => [port, ports.get(port)] as const);
  if (ports.size !== 2 || ends.some(([, node]) => typeof node !== "string")) {
    const message = `ports must be exactly ${first} and ${second}`;
    throw new EngineError("invalid_circuit", message, `${path}/ports`);
  }
  const [u, v] = ends.map(([port, node]) => {
    const index = nodeIndex.get(node as string);
    if (index === undefined) {
      const message = `port ${port} names unknown node '${node}'`;
      throw new EngineError("invalid_circuit", message, `${path}/ports/${port}`);
    }
    return index;
  }) as [number, number];
  if (u === v) {
    throw new EngineError("invalid_circuit", "both ports are the same node", `${path}/ports`);
  }

  const branch: Branch = { id, type, u, v, voltage: 0, resistance: 0, conducting: true };
  if (component.type === "resistor") {
    const { resistance } = component;
    if (!isWithin(resistance, resistanceRange)) {
      throw new EngineError(
        "invalid_resistance",
        `resistance must be a finite number in [${resistanceRange.join(", ")}] ohm`,
        `${path}/resistance`,
      );
    }
    branch.resistance = resistance;
  } else if (component.type === "voltage-source") {
    const { voltage } = component;
    if (!isWithin(voltage, voltageRange)) {
      throw new EngineError(
        "invalid_voltage",
        `voltage must be a finite number within ±${voltageRange[1]} V`,
        `${path}/voltage`,
      );
    }
    branch.voltage = voltage;
  } else if (component.type === "switch") {
    const { closed } = component;
    if (!isFiniteNumber(closed)) {
      const message = "switch state must be a number (> 0.5 = closed)";
      throw new EngineError("invalid_circuit", message, `${path}/closed`);
    }
    branch.conducting = closed > 0.5;
  }
  return branch;
}

function isWithin(value: unknown, [lowest, highest]: readonly [number, number]): value is number {
  return isFiniteNumber(value) && value >= lowest && value <= highest;
}

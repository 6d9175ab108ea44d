/*
 * Checks a pack's circuit and adds what it finds to the shared review. It goes from the wiring and
 * the component values to electrical faults, and last to the counts that the manifest declares.
 * The later stages run only if the earlier ones found nothing, since they rely on ports that name
 * real nodes. A pack without a circuit passes untouched.
 */
import { findCircuitFaults } from "../../builders/circuit/circuitFaults.ts";
import type { CircuitComponent } from "../../documents/circuit.ts";
import type { Bindable } from "../../documents/common.ts";
import { resistanceRange, voltageRange } from "../../engines/electrical-dc/circuit.ts";
import { paramRange, valuesOfCase } from "../../run/bindings.ts";
import { idsOf, interval, type PackReview } from "./review.ts";

export function checkCircuitDocument(review: PackReview): void {
  const { circuit, experiment } = review.pack;
  if (!circuit) return;
  const { nodes, components, ground } = circuit;
  // The review may already hold problems from other checks, so only growth beyond this count says
  // something about the circuit.
  const before = review.problems.length;

  review.uniqueIds(nodes, "node", i => `circuit#/nodes/${i}`);
  const nodeIds = idsOf(nodes);
  if (!nodeIds.has(ground)) {
    const message = `ground node '${ground}' is not declared`;
    review.report("REF_UNKNOWN", message, "circuit#/ground");
  }
  const used = new Set<string>();
  const componentIds = new Set<string>();
  components.forEach((component, i) => {
    const where = `circuit#/components/${i}`;
    const { id, ports } = component;
    // Each call passes a single id, and the shared `componentIds` set is what lets a repeat in a
    // later component be noticed.
    review.uniqueIds([{ id }], "component", () => where, componentIds);
    const ends: string[] = Object.values(ports);
    for (const node of ends) {
      used.add(node);
      if (nodeIds.has(node)) continue;
      const message = `port of '${id}' names unknown node '${node}'`;
      review.report("REF_UNKNOWN", message, `${where}/ports`);
    }
    if (ends[0] === ends[1]) {
      const message = `both ports of '${id}' are the same node`;
      review.report("CIRCUIT_DEGENERATE", message, `${where}/ports`);
    }
    checkValue(review, component, where);
  });
  for (const { id } of nodes) {
    if (used.has(id)) continue;
    const message = `node '${id}' is not connected to any component`;
    review.report("CIRCUIT_UNCONNECTED_NODE", message, "circuit#/nodes");
  }
  // the search for faults needs ports that name nodes
  if (review.problems.length > before) return;

  // `values` holds only what a case overrides. With the empty default, the search runs on the
  // parameters' defaults.
  const reportFaults = (situation: string, values: Record<string, number> = {}) => {
    for (const { kind, detail } of findCircuitFaults(
      circuit,
      valuesOfCase(review.parameters, values),
    )) {
      review.report("CIRCUIT_FAULT", `${situation}: ${kind} (${detail})`, "circuit#");
    }
  };
  // A fault may depend on a parameter, such as a switch that shorts a battery only when closed, so
  // the defaults and each expected case are searched separately.
  reportFaults("with the default parameters");
  for (const { id, parameters } of experiment.expected) {
    reportFaults(`in expected case '${id}'`, parameters);
  }

  const { maxNodes, maxComponents } = review.pack.manifest.resources;
  review.declared(nodes.length, maxNodes, `circuit nodes: ${nodes.length}`);
  review.declared(components.length, maxComponents, `circuit components: ${components.length}`);
}

function checkValue(review: PackReview, component: CircuitComponent, where: string): void {
  const check = (
    field: Bindable,
    member: string,
    unit: string,
    [lowest, highest]: readonly [number, number],
    label = member,
  ) => {
    const place = `${where}/${member}`;
    // An undeclared parameter has neither unit nor range, so the remaining checks are skipped.
    if (!review.isDeclared(field, place)) return;
    review.unit(field, unit, place, label);
    const reach = paramRange(field, review.parameters);
    // The bounds themselves are allowed. For a bound value both ends of its reach must fit, so one
    // bad end is enough to refuse it.
    if (!reach || (reach[0] >= lowest && reach[1] <= highest)) return;
    const bounds = interval(lowest, highest);
    const message =
      typeof field === "number"
        ? `${label} ${field} is outside ${bounds}`
        : `${label} must stay within ${bounds}`;
    review.report("RANGE_VIOLATION", message, place);
  };
  if (component.type === "voltage-source") {
    check(component.voltage, "voltage", "V", voltageRange);
  } else if (component.type === "resistor") {
    check(component.resistance, "resistance", "ohm", resistanceRange);
  } else if (component.type === "switch") {
    // Infinite bounds switch off the range test, so the switch state is checked only for a
    // declared parameter and its unit.
    check(component.closed, "closed", "1", [-Infinity, Infinity], "switch state");
  }
}

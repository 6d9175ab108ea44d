import { findCircuitFaults } from "../../../../core/src/builders/circuit/circuitFaults.ts";
import { isParamRef } from "../../../../core/src/documents/common.ts";
import type { LessonControl } from "../../../../core/src/lesson/lesson.ts";
import type { LessonPack } from "../../../../core/src/lesson/pack.ts";
import { entryOf } from "../../../../core/src/protocol/entries.ts";
import { parameterDefaults } from "../../../../core/src/run/resolve.ts";

export interface SwitchFault {
  readonly kind: string;
  /** The first setting of the switches that shows it. */
  readonly state: string;
  readonly detail: string;
}

/** 1024 settings; beyond that the search would hold the page up. */
const mostSwitches = 10;

/** Every kind of fault that some setting of the learner's switches gives the circuit. */
export function findSwitchFaults({
  circuit,
  experiment,
  lesson,
}: Pick<LessonPack, "circuit" | "experiment" | "lesson">): SwitchFault[] {
  if (!circuit) return [];
  const switches = circuit.components.flatMap(component => {
    if (component.type !== "switch" || !isParamRef(component.closed)) return [];
    const { $param: id } = component.closed;
    const parameter = experiment.parameters.find(parameter => parameter.id === id);
    return parameter ? [{ id, values: positions(parameter, lesson?.controls) }] : [];
  });
  if (switches.length > mostSwitches) return [];

  let settings: [id: string, value: number][][] = [[]];
  for (const { id, values } of switches) {
    settings = settings.flatMap(setting =>
      values.map((value): typeof setting => [...setting, [id, value]]),
    );
  }
  const defaults = parameterDefaults({ experiment });
  const found = new Map<string, SwitchFault>();
  for (const setting of settings) {
    const values = { ...defaults, ...Object.fromEntries(setting) };
    for (const { kind, detail } of findCircuitFaults(circuit, values)) {
      if (found.has(kind)) continue;
      const state = setting.map(([id, value]) => `${id}=${value}`).join(", ");
      found.set(kind, { kind, state, detail });
    }
  }
  return [...found.values()];
}

function positions(
  { id, min, max }: { id: string; min: number; max: number },
  controls: Record<string, LessonControl> | undefined,
): number[] {
  const control = entryOf(controls, id);
  const ends = control?.type === "switch" ? [control.offValue, control.onValue] : [min, max];
  return [...new Set(ends)].sort((a, b) => a - b);
}

import { findCircuitFaults } from "../../../../core/src/builders/circuit/circuitFaults.ts";
import { isParamRef } from "../../../../core/src/documents/common.ts";
import type { LessonControl } from "../../../../core/src/lesson/lesson.ts";
import type { LessonPack } from "../../../../core/src/lesson/pack.ts";
import { entryOf } from "../../../../core/src/protocol/entries.ts";
import type { Steps } from "../../../../core/src/protocol/steps.ts";
import { RecentResults } from "../../../../core/src/run/recentResults.ts";
import { parameterDefaults } from "../../../../core/src/run/resolve.ts";

export interface SwitchFault {
  readonly kind: string;
  /** The first setting of the switches that shows it. */
  readonly state: string;
  readonly detail: string;
}

/** 1024 settings; beyond that the search would take too long. */
const mostSwitches = 10;
const settingsWithoutPause = 32;

const known = new RecentResults<readonly SwitchFault[]>(8);

/** Every kind of fault that some setting of the learner's switches gives the circuit. */
export function* findSwitchFaults(
  pack: Pick<LessonPack, "circuit" | "experiment" | "lesson">,
): Steps<readonly SwitchFault[]> {
  // most edits are about something else
  const key = JSON.stringify([pack.circuit, pack.experiment.parameters, pack.lesson?.controls]);
  const faults = known.get(key) ?? (yield* search(pack));
  known.keep(key, faults);
  return faults;
}

function* search({
  circuit,
  experiment,
  lesson,
}: Pick<LessonPack, "circuit" | "experiment" | "lesson">): Steps<SwitchFault[]> {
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
  for (const [i, setting] of settings.entries()) {
    if (i % settingsWithoutPause === 0) yield;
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

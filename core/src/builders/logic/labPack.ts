/*
 * Puts a compiled circuit into a lesson pack and gives the experiment measurements that fit the
 * circuit's components. Both the measurements and whoever reads the results take their ids from
 * one table, so the two agree. The lesson's own bodies, stop conditions and measurements are
 * replaced.
 */
import type { Measurement } from "../../documents/experiment.ts";
import type { LogicComponent } from "../../documents/logic.ts";
import type { LogicBuilderTask } from "../../lesson/builderTasks.ts";
import type { LessonPack } from "../../lesson/pack.ts";
import { VornError } from "../../protocol/error.ts";
import { withoutParameters } from "../common.ts";
import type { LogicCompileResult } from "./compile.ts";

/** The measurement ids of each component, by which the builder finds the values it shows. */
export const logicMeasurementIds = {
  output: (id: string) => `out_${id}`,
  high: (id: string) => `high_${id}`,
  rises: (id: string) => `rises_${id}`,
  memory: (id: string) => `mem_${id}`,
  edges: (id: string) => `edges_${id}`,
  ticks: (id: string) => `ticks_${id}`,
};

/**
 * Applies when the task names no run length; time is the only stop condition of the pack.
 */
const usualRunSeconds = 120;

/** The lesson with the learner's circuit in place of its own, ready for a run session. */
export function logicLabPack(
  pack: LessonPack,
  { ok, logic }: LogicCompileResult,
  task: Pick<LogicBuilderTask, "run">,
): LessonPack {
  // A circuit with errors is refused whole, even if the compiler kept a partial one that works.
  if (!ok || !logic) throw new VornError("DESIGN_INVALID", "the design does not compile");
  const lesson = withoutParameters(pack);
  return {
    ...lesson,
    logic,
    scene: { ...lesson.scene, bodies: [] },
    experiment: {
      ...lesson.experiment,
      stop: [{ type: "time", seconds: task.run?.seconds ?? usualRunSeconds }],
      measurements: [
        { id: "elapsed", labelKey: "m.elapsed", quantity: "elapsed_time", unit: "s" },
        ...["output", "dff", "clock"].flatMap(type =>
          logic.components.filter(component => component.type === type).flatMap(measurementsOf),
        ),
      ],
    },
  };
}

/**
 * Types without a case, such as gates and switches, get no measurements.
 */
function measurementsOf({ id, type }: LogicComponent): Measurement[] {
  // The signal is the component itself unless a port is named: for a flip-flop m, mem_m reads m
  // while edges_m counts the rises of m.clk.
  const measure = (
    measurementId: string,
    quantity: Measurement["quantity"],
    signal = id,
  ): Measurement => ({
    id: measurementId,
    labelKey: `m.${measurementId}`,
    quantity,
    unit: quantity === "logic_high_time" ? "s" : "1",
    signal,
  });
  const { output, high, rises, memory, edges, ticks } = logicMeasurementIds;
  switch (type) {
    case "output":
      return [
        measure(output(id), "logic_value"),
        measure(high(id), "logic_high_time"),
        measure(rises(id), "logic_rising_edges"),
      ];
    case "dff":
      return [
        measure(memory(id), "logic_value"),
        measure(edges(id), "logic_rising_edges", `${id}.clk`),
      ];
    case "clock":
      return [measure(ticks(id), "logic_rising_edges")];
    default:
      return [];
  }
}

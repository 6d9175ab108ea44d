import type { Measurement } from "../documents/experiment.ts";
import type { CircuitSolution } from "../engines/electrical-dc/solve.ts";
import type { LessonPack } from "../lesson/pack.ts";
import { entryOf } from "../protocol/entries.ts";
import { VornError } from "../protocol/error.ts";
import { normalizeDegrees, vectorLength } from "../protocol/math.ts";
import type { EngineState } from "../protocol/messages.ts";
import type { RunHistory } from "./history.ts";
import { type LogicSignals, logicSignalValue } from "./logicSignals.ts";

/** The measured values by measurement id, in the experiment's order. */
export type MeasurementValues = Readonly<Record<string, number>>;

const degrees = 180 / Math.PI;

/** Computes one measurement at the given state, or NaN when its subject doesn't exist. */
export function measure(
  measurement: Measurement,
  pack: Pick<LessonPack, "mechanism" | "logic">,
  state: EngineState,
  history: RunHistory,
  timeStep: number,
): number {
  const { quantity, body = "", node = "", component = "", joint = "", signal = "" } = measurement;
  const speed = () => {
    const found = state.bodies?.find(({ id }) => id === body);
    return found ? vectorLength(found.linearVelocity) : Number.NaN;
  };
  const circuit = state.circuit as CircuitSolution | undefined;
  const turns = () => pack.mechanism?.joints.find(({ id }) => id === joint)?.type === "revolute";
  const inDegrees = (value: number) => (turns() ? value * degrees : value);
  const motion = entryOf(state.joints, joint);

  switch (quantity) {
    case "elapsed_time":
      return state.time;
    case "final_speed":
      return speed();
    case "distance_traveled":
      return history.traveled(body);
    case "mean_acceleration":
      return state.time > 0 ? speed() / state.time : 0;
    case "node_voltage":
      return entryOf(circuit?.nodes, node) ?? Number.NaN;
    case "component_voltage":
      return entryOf(circuit?.components, component)?.voltage ?? Number.NaN;
    case "component_current":
      return entryOf(circuit?.components, component)?.current ?? Number.NaN;
    case "component_power":
      return entryOf(circuit?.components, component)?.power ?? Number.NaN;
    case "joint_position": {
      const position = motion?.position ?? Number.NaN;
      return turns() ? normalizeDegrees(position) : position;
    }
    case "joint_velocity":
      return inDegrees(motion?.velocity ?? Number.NaN);
    case "joint_acceleration":
      return inDegrees(motion?.acceleration ?? Number.NaN);
    case "joint_travel":
      return inDegrees(history.jointTravel(joint));
    case "logic_value":
      return logicSignalValue(pack.logic, state.logic as LogicSignals | undefined, signal);
    case "logic_high_time":
      return (history.signal(signal)?.highTicks ?? Number.NaN) * timeStep;
    case "logic_rising_edges":
      return history.signal(signal)?.risingEdges ?? Number.NaN;
    case "logic_first_high": {
      const first = history.signal(signal)?.firstHighTick ?? Number.NaN;
      return first < 0 ? -1 : first * timeStep;
    }
    case "design_value":
      return entryOf(state.values, measurement.key ?? "") ?? Number.NaN;
    default:
      throw new VornError("MEASUREMENT_UNKNOWN", `unknown quantity '${quantity}'`);
  }
}

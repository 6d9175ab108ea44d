import type { RobotDesign, RobotSensor } from "../../../../core/src/engines/robotics/document.ts";
import type { RobotReason } from "../../../../core/src/engines/robotics/refusals.ts";
import { labText, labTexts } from "../../../i18n/labTexts.ts";
import { reasonWriter } from "../reasons.ts";

const wholeRunValues: ReadonlySet<string> = new Set([
  ...["x", "y", "heading", "distance", "speed", "turn_rate", "max_speed", "min_clearance"],
  ...["crashed", "crash_time", "goal_time", "checkpoints_reached", "checkpoints_in_order"],
]);

/** The name of a value that the robot's engine reports; `programLabel` names those of its program. */
export function robotValueLabel(
  key: string,
  lang: string,
  { robot, field }: RobotDesign,
  sensorName: (sensor: RobotSensor) => string,
  programLabel: (key: string) => string,
): string {
  if (wholeRunValues.has(key)) return labTexts.t(lang, `dv_rb_${key}`);
  const [kind, id = ""] = key.split(":", 2);
  const sensor = robot.sensors.find(one => one.id === id);
  if (sensor && kind === "sensor") {
    return labText(lang, "dv_rb_sensor", { name: sensorName(sensor) });
  }
  if (sensor && kind === "sensor_on_time") {
    return labText(lang, "dv_rb_sensor_on", { name: sensorName(sensor) });
  }
  if (kind === "motor") return labText(lang, id === "left" ? "rb_leftMotor" : "rb_rightMotor");
  if (kind === "checkpoint_time") {
    const place = (field.checkpoints ?? []).findIndex(point => point.id === id);
    return labText(lang, "dv_rb_checkpoint_time", { n: place < 0 ? id : place + 1 });
  }
  return programLabel(key);
}

export const robotReasons = reasonWriter<RobotReason>({
  blockedStart: "rbr_start",
  distanceInput: "rbr_distance",
  lineInput: "rbr_line",
  linkedTwice: "rbr_twice",
  fedInput: ({ input }, say, { name }) => say("rbr_fedInput", { input: name("signal", input) }),
});

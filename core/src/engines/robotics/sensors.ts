import { radiansPerDegree } from "../../protocol/math.ts";
import type { RobotField, RobotSensor } from "./document.ts";
import { onLine, rayDistance } from "./field.ts";

/** A sensor's reading: 0 or 1 for a line, centimetres with one decimal for a distance. */
export function sensorReading(
  sensor: RobotSensor,
  { x, y, heading }: { x: number; y: number; heading: number },
  field: RobotField,
): number {
  const [cos, sin] = [Math.cos(heading), Math.sin(heading)];
  const placeX = x + sensor.x * cos - sensor.y * sin;
  const placeY = y + sensor.x * sin + sensor.y * cos;
  if (sensor.type === "line") return onLine(placeX, placeY, field) ? 1 : 0;
  const { angle = 0, range = 0 } = sensor;
  return inCentimetres(
    rayDistance(placeX, placeY, heading + angle * radiansPerDegree, range, field),
  );
}

/** The reading of a distance sensor when nothing is in range. */
export function longestReading({ range = 0 }: RobotSensor): number {
  return inCentimetres(range);
}

function inCentimetres(metres: number): number {
  return Math.round(metres * 1000) / 10;
}

import type { RobotField } from "../../../../core/src/engines/robotics/document.ts";
import { type Box, boxAround, type Point, type Sheet } from "../../boards/boxes.ts";
import { LabelRoom } from "../../boards/labelRoom.ts";

/** The height of a checkpoint's number, and its width with a tick, in px. */
const numberSize = { height: 13, width: 18 };

/** Returns the least radius with which a checkpoint is drawn. */
export const checkpointRadius = (r: number, pixel: number): number => Math.max(r, 4 * pixel);

/**
 * Finds room for the checkpoints' numbers beside their circles, clear of boxes and walls. Lines and the
 * robot are drawn beneath them: a number that made way for the robot would jump. The y axis points down.
 */
export function numberPlaces(field: RobotField, { pixel }: Pick<Sheet, "pixel">): Point[] {
  const { width, height, obstacles = [], checkpoints = [] } = field;
  const floor: Box = { x0: 0, y0: -height, x1: width, y1: 0 };
  const things = [
    ...obstacles.map(({ x, y, w, h }) => ({ x0: x, y0: -y - h, x1: x + w, y1: -y })),
    ...checkpoints.map(({ x, y, r }) => boxAround([x, -y], r, r)),
  ];
  const room = new LabelRoom(floor, things);
  const [w, h] = [numberSize.width * pixel, numberSize.height * pixel];
  return checkpoints.map(({ x, y, r }) => {
    const away = checkpointRadius(r, pixel) + 3 * pixel;
    const [above, aside] = [away + h / 2, away + w / 2];
    const spots: Point[] = [
      [x, -y - above],
      [x, -y + above],
      [x + aside, -y],
      [x - aside, -y],
    ];
    return room.find(spots, w, h) ?? spots[0]!;
  });
}

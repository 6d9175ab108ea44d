import { expect, test } from "vitest";
import { chooseLabelBox, LabelRoom } from "./labelRoom.ts";
import { OwnLines } from "./ownLines.ts";

test("a label goes where it covers the least and stays in the frame", () => {
  const frame = { x0: 0, y0: 0, x1: 10, y1: 10 };
  const outside = { x0: 9, y0: 0, x1: 11, y1: 1 };
  const taken = { x0: 0, y0: 0, x1: 2, y1: 1 };
  expect(chooseLabelBox([taken, taken], [], frame)).toBe(0);
  expect(chooseLabelBox([outside, taken], [taken], frame)).toBe(1);
  expect(chooseLabelBox([], [], frame)).toBe(0);
});

test("a text would rather cover a thing than touch another text or be cut off", () => {
  const frame = { x0: 0, y0: 0, x1: 20, y1: 10 };
  const thing = { x0: 5, y0: 4, x1: 15, y1: 6 };
  const room = new LabelRoom(frame, [thing], [{ x0: 0, y0: 0, x1: 5, y1: 2 }]);
  const [byText, onThing, outside] = [[6, 1] as const, [10, 5] as const, [19, 9] as const];
  expect(room.find([byText, onThing, outside], 4, 2)).toBe(onThing);
  expect(room.find([byText, onThing, outside], 4, 2)).toBeUndefined();
});

test("a text isn't put where it would be read as another line's, or be cut off", () => {
  const upright = (x: number) =>
    [
      [x, 0],
      [x, 10],
    ] as const;
  const ways = new OwnLines(Object.entries({ own: upright(10), other: upright(20) }), {
    ...{ x0: 0, y0: 0, x1: 30, y1: 10 },
  });
  const spots = [4, 13, 17].map(x => [x, 5] as const);
  expect(ways.beside("own", spots, 4)).toEqual(spots.slice(0, 2));
  expect(ways.beside("own", spots, 12)).toEqual([spots[1]]);
});

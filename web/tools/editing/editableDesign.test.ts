import { expect, test } from "vitest";
import { EditableDesign } from "./editableDesign.ts";

interface Board {
  name?: string | undefined;
  size: { width: number };
  parts: { id: string; at: number[] }[];
}

class BoardModel extends EditableDesign<Board> {
  constructor() {
    const parts = ["a", "b", "c"].map((id, i) => ({ id, at: [i, 0] }));
    super({ size: { width: 5 }, parts }, false);
  }

  protected override problem(): null {
    return null;
  }
}

test("what an edit leaves as it was stays the same object, also behind a part that is gone", () => {
  const model = new BoardModel();
  const before = model.design;
  const [a, b, c] = before.parts;
  model.commit(copy => {
    copy.parts = copy.parts.filter(({ id }) => id !== "a");
    copy.parts[0]!.at[1] = 7;
  });
  expect(model.design).toEqual({ size: { width: 5 }, parts: [{ id: "b", at: [1, 7] }, c] });
  expect(model.design.size).toBe(before.size);
  expect(model.design.parts[1]).toBe(c);
  expect(before.parts).toEqual([a, { id: "b", at: [1, 0] }, c]);
  expect(b?.at).toEqual([1, 0]);
});

test.each<[string, (copy: Board) => void]>([
  ["nothing at all", () => {}],
  ["the value that was there", copy => Object.assign(copy.parts[1]!, { at: [1, 0] })],
  ["an absent member made undefined", copy => Object.assign(copy, { name: undefined })],
])("%s is no step to undo", (_, edit) => {
  const model = new BoardModel();
  const before = model.design;
  expect(model.commit(edit)).toBe(true);
  expect(model.design).toEqual(before);
  expect(model.canUndo).toBe(false);
});

test("a loaded design is a step to undo only if it is another", () => {
  const model = new BoardModel();
  const { size, parts } = model.design;
  model.load({ size: { ...size }, parts: [...parts] });
  expect(model.canUndo).toBe(false);
  model.load({ size: { width: 6 }, parts: [] });
  expect(model.canUndo).toBe(true);
});

/*
 * Checks the dense solver on systems built from known unknowns, and on singular ones, where a
 * throwing callback turns the reported column into a message to compare.
 */
import { expect, test } from "vitest";
import { solveLinear } from "./linear.ts";

const never = (column: number): never => {
  throw new Error(`column ${column}`);
};

test("gives back the unknowns of systems of any size and scale", () => {
  // A fixed seed repeats the same systems in every run.
  let seed = 7;
  const random = () => {
    seed = (seed * 48271) % 2147483647;
    return seed / 2147483647 - 0.5;
  };
  for (const n of [0, 1, 2, 5, 40]) {
    const unknowns = Float64Array.from({ length: n }, random);
    // rows of very different size, and zeros on the diagonal that only exchanging rows gets past
    const matrix = Float64Array.from({ length: n * n }, (_, i) =>
      i % (n + 1) === 0 && n > 1 ? 0 : random() * 10 ** (Math.floor(i / n) % 7),
    );
    const rhs = unknowns.map((_, row) =>
      unknowns.reduce((sum, x, column) => sum + (matrix[row * n + column] ?? 0) * x, 0),
    );
    const solved = solveLinear(matrix, rhs, 1e-14, never);
    solved.forEach((x, i) => {
      expect(x).toBeCloseTo(unknowns[i] ?? Number.NaN, 9);
    });
  }
});

test("names the unknown that the equations leave open", () => {
  const open =
    (...entries: number[]) =>
    () =>
      solveLinear(Float64Array.from(entries), new Float64Array(2), 1e-12, never);
  // With the rows exchanged, 4 - 2 · 2 style elimination leaves 2 - 0.5 · 4 = 0 for column 1.
  expect(open(1, 2, 2, 4)).toThrow("column 1");
  expect(open(0, 2, 0, 4)).toThrow("column 0");
  // NaN fails the comparison with the threshold, so it counts as singular.
  expect(open(1, 0, 0, Number.NaN)).toThrow("column 1");
});

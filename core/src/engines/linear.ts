/**
 * The LU factors of a square matrix, with partial pivoting. They solve any number of right-hand
 * sides, and every call of `factor` reuses their storage.
 */
export class LuFactors {
  /** The sign of the determinant of the matrix factored last. */
  sign = 1;

  private readonly lu: Float64Array;
  private readonly rows: Int32Array;

  constructor(readonly size: number) {
    this.lu = new Float64Array(size * size);
    this.rows = new Int32Array(size);
  }

  /**
   * Factors a dense matrix, given row by row. Returns -1, or for a nearly singular matrix the
   * column whose largest remaining entry doesn't exceed the threshold (or isn't a number).
   */
  factor(matrix: Float64Array, threshold: number): number {
    const { lu, rows, size } = this;
    lu.set(matrix);
    this.sign = 1;
    for (let k = 0; k < size; k++) rows[k] = k;
    for (let k = 0; k < size; k++) {
      // the largest entry on or below the diagonal; the upper row among equals
      let pivotRow = k;
      for (let row = k + 1; row < size; row++) {
        if (Math.abs(lu[row * size + k]!) > Math.abs(lu[pivotRow * size + k]!)) pivotRow = row;
      }
      const pivot = lu[pivotRow * size + k]!;
      if (!(Math.abs(pivot) > threshold)) return k;
      if (pivot < 0) this.sign = -this.sign;
      if (pivotRow !== k) {
        this.swap(k, pivotRow);
        this.sign = -this.sign;
      }

      // the multipliers are stored in place of the zeros; in a network most entries are already
      // zero
      for (let row = k + 1; row < size; row++) {
        const factor = lu[row * size + k]! / pivot;
        if (factor === 0) continue;
        lu[row * size + k] = factor;
        for (let column = k + 1; column < size; column++) {
          lu[row * size + column]! -= factor * lu[k * size + column]!;
        }
      }
    }
    return -1;
  }

  /** Writes the solution for one right-hand side into `x`, which must not be `rhs` itself. */
  solve(rhs: Float64Array, x: number[]): number[] {
    const { lu, rows, size } = this;
    for (let row = 0; row < size; row++) {
      let sum = rhs[rows[row]!]!;
      for (let column = 0; column < row; column++) sum -= lu[row * size + column]! * x[column]!;
      x[row] = sum;
    }
    for (let row = size - 1; row >= 0; row--) {
      let sum = x[row]!;
      for (let column = row + 1; column < size; column++) {
        sum -= lu[row * size + column]! * x[column]!;
      }
      x[row] = sum / lu[row * size + row]!;
    }
    return x;
  }

  /**
   * After `factor` has stopped at a nearly singular column: by how much the unknown before it
   * changes when its own changes by 1.
   */
  changeBefore(column: number): number {
    const at = (column - 1) * this.size + column;
    return column > 0 ? -this.lu[at]! / this.lu[at - 1]! : 0;
  }

  private swap(a: number, b: number): void {
    const { lu, rows, size } = this;
    for (let column = 0; column < size; column++) {
      const upper = lu[a * size + column]!;
      lu[a * size + column] = lu[b * size + column]!;
      lu[b * size + column] = upper;
    }
    const upper = rows[a]!;
    rows[a] = rows[b]!;
    rows[b] = upper;
  }
}

/**
 * Solves matrix · x = rhs once. When the matrix is singular by the threshold, calls `singular` with
 * the column of the undetermined unknown and by how much the one before it changes with it.
 */
export function solveLinear(
  matrix: Float64Array,
  rhs: Float64Array,
  threshold: number,
  singular: (column: number, before: number) => never,
): number[] {
  const factors = new LuFactors(rhs.length);
  const column = factors.factor(matrix, threshold);
  if (column >= 0) singular(column, factors.changeBefore(column));
  return factors.solve(rhs, new Array(rhs.length).fill(0));
}

/** The largest magnitude among the entries, which singularity thresholds are relative to. */
export function largestMagnitude(entries: Float64Array): number {
  let largest = 0;
  for (let i = 0; i < entries.length; i++) largest = Math.max(largest, Math.abs(entries[i]!));
  return largest;
}

import { largestMagnitude } from "../linear.ts";

/**
 * A square matrix taken apart once and solved for several right-hand sides. The storage belongs to
 * the object and is used again by every `factor`.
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
   * Factors a matrix that is dense, row by row. False when some pivot doesn't exceed the threshold
   * times the largest entry: the matrix is as good as singular.
   */
  factor(matrix: Float64Array, relativeThreshold: number): boolean {
    const { lu, rows, size } = this;
    const threshold = relativeThreshold * largestMagnitude(matrix);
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
      if (!(Math.abs(pivot) > threshold)) return false;
      if (pivot < 0) this.sign = -this.sign;
      if (pivotRow !== k) {
        this.swap(k, pivotRow);
        this.sign = -this.sign;
      }

      // the multipliers stay where they made zeros
      for (let row = k + 1; row < size; row++) {
        const factor = lu[row * size + k]! / pivot;
        if (factor === 0) continue;
        lu[row * size + k] = factor;
        for (let column = k + 1; column < size; column++) {
          lu[row * size + column]! -= factor * lu[k * size + column]!;
        }
      }
    }
    return true;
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

/**
 * Solves matrix · x = rhs by Gaussian elimination with partial pivoting and returns x in `rhs`.
 *
 * `matrix` is dense, row by row, with as many rows as `rhs` is long; both are overwritten. A column
 * whose largest remaining entry doesn't exceed `threshold` (or isn't a number) is handed to
 * `singular`, which knows what that unknown stands for and throws.
 */
export function solveLinear(
  matrix: Float64Array,
  rhs: Float64Array,
  threshold: number,
  singular: (column: number) => never,
): Float64Array {
  const n = rhs.length;
  for (let k = 0; k < n; k++) {
    // the largest entry on or below the diagonal; the upper row among equals
    let pivotRow = k;
    let largest = Math.abs(matrix[k * n + k]!);
    for (let row = k + 1; row < n; row++) {
      const size = Math.abs(matrix[row * n + k]!);
      if (size > largest) {
        largest = size;
        pivotRow = row;
      }
    }
    if (!(largest > threshold)) singular(k);

    if (pivotRow !== k) {
      for (let column = k; column < n; column++) {
        const upper = matrix[k * n + column]!;
        matrix[k * n + column] = matrix[pivotRow * n + column]!;
        matrix[pivotRow * n + column] = upper;
      }
      const upper = rhs[k]!;
      rhs[k] = rhs[pivotRow]!;
      rhs[pivotRow] = upper;
    }

    // networks are sparse: most rows have nothing to eliminate
    const pivot = matrix[k * n + k]!;
    for (let row = k + 1; row < n; row++) {
      const factor = matrix[row * n + k]! / pivot;
      if (factor === 0) continue;
      for (let column = k; column < n; column++) {
        matrix[row * n + column]! -= factor * matrix[k * n + column]!;
      }
      rhs[row]! -= factor * rhs[k]!;
    }
  }

  // back substitution
  for (let row = n - 1; row >= 0; row--) {
    let sum = rhs[row]!;
    for (let column = row + 1; column < n; column++) {
      sum -= matrix[row * n + column]! * rhs[column]!;
    }
    rhs[row] = sum / matrix[row * n + row]!;
  }
  return rhs;
}

/** The largest magnitude among the entries, which singularity thresholds are relative to. */
export function largestMagnitude(entries: Float64Array): number {
  let largest = 0;
  for (let i = 0; i < entries.length; i++) largest = Math.max(largest, Math.abs(entries[i]!));
  return largest;
}

/**
 * Holds pairs of a high and a low by index, and finds the extremes over any range of them in
 * logarithmic time. It grows as pairs are set.
 */
export class MinMaxTree {
  /** Leaf i lies at capacity + i; node k covers the nodes 2k and 2k + 1. */
  private capacity = 1;
  private highs = new Float64Array(2).fill(Number.NEGATIVE_INFINITY);
  private lows = new Float64Array(2).fill(Number.POSITIVE_INFINITY);

  set(index: number, high: number, low: number): void {
    while (index >= this.capacity) this.grow();
    let node = this.capacity + index;
    this.highs[node] = high;
    this.lows[node] = low;
    for (node >>= 1; node >= 1; node >>= 1) this.cover(node);
  }

  /**
   * Returns the highest high minus the lowest low from `from` up to, not including, `to`; 0 for
   * none.
   */
  spread(from: number, to: number): number {
    let high = Number.NEGATIVE_INFINITY;
    let low = Number.POSITIVE_INFINITY;
    const take = (node: number) => {
      high = Math.max(high, this.highs[node]!);
      low = Math.min(low, this.lows[node]!);
    };
    let first = from + this.capacity;
    let end = Math.min(to, this.capacity) + this.capacity;
    while (first < end) {
      if (first % 2 === 1) take(first++);
      if (end % 2 === 1) take(--end);
      first >>= 1;
      end >>= 1;
    }
    return high < low ? 0 : high - low;
  }

  private grow(): void {
    const { capacity, highs, lows } = this;
    this.capacity *= 2;
    this.highs = new Float64Array(2 * this.capacity).fill(Number.NEGATIVE_INFINITY);
    this.lows = new Float64Array(2 * this.capacity).fill(Number.POSITIVE_INFINITY);
    this.highs.set(highs.subarray(capacity), this.capacity);
    this.lows.set(lows.subarray(capacity), this.capacity);
    for (let node = this.capacity - 1; node >= 1; node--) this.cover(node);
  }

  private cover(node: number): void {
    this.highs[node] = Math.max(this.highs[2 * node]!, this.highs[2 * node + 1]!);
    this.lows[node] = Math.min(this.lows[2 * node]!, this.lows[2 * node + 1]!);
  }
}

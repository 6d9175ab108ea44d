export type ChartPoint = readonly [x: number, y: number];

export interface ChartAxes {
  xMax: number;
  yMin: number;
  yMax: number;
  xStep: number;
  yStep: number;
}

/** A step of 1, 2 or 5 times a power of ten that divides the range into about `count` parts. */
export function niceStep(range: number, count = 5): number {
  // Uses decimal text, because rounding errors can turn 2 or 5 into slightly more.
  const [mantissa, exponent] = (range / count || 1).toExponential(9).split("e");
  const m = Number(mantissa);
  return Number(`${m <= 1 ? 1 : m <= 2 ? 2 : m <= 5 ? 5 : 10}e${exponent}`);
}

/** Returns axes in whole steps that include all points. The x axis starts at 0. */
export function chartAxes(
  lines: Iterable<readonly ChartPoint[]>,
  leastX = 0,
  yRange?: readonly [low: number, high: number],
): ChartAxes {
  let end = Math.max(1, leastX);
  let [low, high] = yRange ?? [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
  for (const points of lines) {
    for (const [x, y] of points) {
      if (x > end) end = x;
      if (y < low) low = y;
      if (y > high) high = y;
    }
  }
  if (low > high) [low, high] = [0, 1];
  if (high - low < 1e-9) {
    // Also proportional to the value, because adding 1 to a huge number may not change it.
    const margin = Math.max(1, Math.abs(low) * 1e-9);
    low -= margin;
    high += margin;
  }
  const xStep = niceStep(end);
  const yStep = niceStep(high - low);
  return {
    xMax: Math.ceil(end / xStep - 1e-9) * xStep,
    yMin: Math.floor(low / yStep + 1e-9) * yStep,
    yMax: Math.ceil(high / yStep - 1e-9) * yStep,
    xStep,
    yStep,
  };
}

/** The values from `from` to `to` in whole steps. */
export function axisTicks(from: number, to: number, step: number): number[] {
  const decimals = Math.min(100, Math.max(6, 1 - Math.floor(Math.log10(step))));
  return Array.from({ length: Math.round((to - from) / step) + 1 }, (_, i) =>
    Number((from + i * step).toFixed(decimals)),
  );
}

/**
 * Removes every second point, in place, once a list is longer than the limit. The first and the
 * last stay, so a long run keeps its whole length and only gets coarser towards its beginning.
 */
export function thinSeries(points: unknown[], limit = 600): void {
  if (points.length <= limit) return;
  const last = points.length - 1;
  let kept = 1;
  for (let i = 1; i <= last; i++) {
    if ((last - i) % 2 === 0) points[kept++] = points[i];
  }
  points.length = kept;
}

/** One line of the benchmark's table. */
export interface Figure {
  name: string;
  value: number;
  unit: string;
}

/** How long the action takes in ms: the median, since single runs meet the collector and others. */
export function medianMs(runs: number, action: () => void): number {
  const times: number[] = [];
  for (let run = 0; run < runs; run++) {
    const began = performance.now();
    action();
    times.push(performance.now() - began);
  }
  return median(times);
}

export function median(values: readonly number[]): number {
  return [...values].sort((a, b) => a - b)[values.length >> 1] ?? Number.NaN;
}

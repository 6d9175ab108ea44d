import type { Rgb } from "../stage/materials.ts";

/** From blue for the least through pale yellow to red for the most. */
export const colourRamp: readonly Rgb[] = [
  [0.17, 0.48, 0.71],
  [0.67, 0.85, 0.91],
  [1, 1, 0.75],
  [0.99, 0.68, 0.38],
  [0.84, 0.1, 0.11],
];

/** The colour of a value on a scale; beyond the scale's ends it is that of the end. */
export function rampColour(value: number, low: number, high: number): Rgb {
  const share = high > low ? Math.min(Math.max((value - low) / (high - low), 0), 1) : 0.5;
  const place = share * (colourRamp.length - 1);
  const segment = Math.min(colourRamp.length - 2, Math.floor(place));
  const [from, to] = [colourRamp[segment]!, colourRamp[segment + 1]!];
  const part = place - segment;
  const mix = (channel: 0 | 1 | 2) => from[channel] * (1 - part) + to[channel] * part;
  return [mix(0), mix(1), mix(2)];
}

/**
 * The stops of a gradient along a line on which the value changes evenly between the given shares:
 * one at each share, and wherever the ramp itself has a colour of its own.
 */
export function rampStops(
  values: readonly (readonly [share: number, value: number])[],
  low: number,
  high: number,
): [share: number, colour: Rgb][] {
  const marks = colourRamp.map((_, i) => low + ((high - low) * i) / (colourRamp.length - 1));
  return values.flatMap(([share, value], i): [number, Rgb][] => {
    const [next, reached] = values[i + 1] ?? [share, value];
    const passed = marks
      .map(mark => (mark - value) / (reached - value))
      .filter(part => next > share && part > 0 && part < 1)
      .sort((a, b) => a - b);
    return [0, ...passed].map(part => [
      share + (next - share) * part,
      rampColour(value + (reached - value) * part, low, high),
    ]);
  });
}

export const cssColour = (colour: Rgb): string =>
  `rgb(${colour.map(channel => Math.round(channel * 255)).join(", ")})`;

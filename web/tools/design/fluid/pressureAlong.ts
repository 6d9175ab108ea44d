import type {
  FluidDesign,
  FluidPipe,
} from "../../../../core/src/engines/fluid-networks/document.ts";
import type { FluidReport } from "../../../../core/src/engines/fluid-networks/solution.ts";
import { entryOf } from "../../../../core/src/protocol/entries.ts";
import type { DesignValueMap } from "../../../../core/src/protocol/messages.ts";

/** A network in which as much flows into every node as out of it. */
export interface SolvedNetwork {
  state: FluidReport;
  values: DesignValueMap;
}

/** Where the drawing shows a pipe's pump and valve, as shares of the way from `a` to `b`. */
export const pumpShare = 0.28;
export const valveShare = 0.5;

/**
 * The pressure in kPa at some shares of the way from end `a` to end `b`. It changes evenly with the
 * height and the friction, and at once in a pump and in a valve, which have two entries each.
 */
export function pressureAlong(
  { nodes, fluid, gravity = 9.80665 }: FluidDesign,
  { id, a, b, valve, pump }: FluidPipe,
  { state, values }: SolvedNetwork,
): [share: number, pressure: number][] {
  const [start, end] = [entryOf(state.pressures, a), entryOf(state.pressures, b)];
  const heightOf = (node: string) => nodes.find(one => one.id === node)?.z ?? 0;
  if (start === undefined || end === undefined) return [];
  const gain = pump?.pressure ?? 0;
  const friction = (entryOf(values, `resistance:${id}`) ?? 0) * (entryOf(state.flows, id) ?? 0);
  const evenly = valve
    ? (fluid.density * gravity * (heightOf(a) - heightOf(b))) / 1000 - friction
    : end - start - gain;
  const loss = start + gain + evenly - end;
  const afterPump: [number, number][] = pump
    ? [[pumpShare, start + evenly * pumpShare + gain]]
    : [];
  const afterValve: [number, number][] = valve
    ? [[valveShare, start + evenly * valveShare + gain - loss]]
    : [];
  return [
    [0, start],
    [pumpShare, start + evenly * pumpShare],
    ...afterPump,
    [valveShare, start + evenly * valveShare + gain],
    ...afterValve,
    [0.75, start + evenly * 0.75 + gain - loss],
    [1, end],
  ];
}

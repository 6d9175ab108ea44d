import { guard } from "lit-html/directives/guard.js";
import { repeat } from "lit-html/directives/repeat.js";

/**
 * Draws things by their ids: one that goes takes its own drawing with it, where a mere list would
 * write all that come after it anew.
 */
export const drawEach = <Thing extends { readonly id: string }>(
  things: readonly Thing[],
  draw: (thing: Thing) => unknown,
) => repeat(things, ({ id }) => id, draw);

/**
 * Draws a thing of the design anew only when it is another object than before, or when something
 * else that its drawing shows has changed. On a drawing of hundreds of things most stay as they are.
 */
export const drawChanged = (thing: object, shown: readonly unknown[], draw: () => unknown) =>
  guard([thing, ...shown], draw);

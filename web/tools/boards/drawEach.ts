import { repeat } from "lit-html/directives/repeat.js";

/**
 * Draws things by their ids: one that goes takes its own drawing with it, where a mere list would
 * write all that come after it anew.
 */
export const drawEach = <Thing extends { readonly id: string }>(
  things: readonly Thing[],
  draw: (thing: Thing) => unknown,
) => repeat(things, ({ id }) => id, draw);

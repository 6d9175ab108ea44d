const slice = 50; // ms; whoever waits longer for an answer notices it
/** Milliseconds of a frame for work that nobody sees; between its pieces the page draws and answers. */
export const unseenSlice = 8;

/**
 * Does long work a little at a time, so that the page draws and answers meanwhile. Short work is done
 * without a pause. `fetched` waits for code that the work needs.
 */
export async function inSlices<Result>(
  steps: Iterator<unknown, Result>,
  fetched: (coming: Promise<unknown>) => Promise<unknown> = coming => coming,
): Promise<Result> {
  for (;;) {
    let coming: Promise<unknown> | undefined;
    const end = workFor(steps, slice, code => {
      coming = code;
    });
    if (end) return end.value;
    await (coming ? fetched(coming) : nextTask());
  }
}

/**
 * Does long work for some milliseconds, at least one step, and returns its result if it is done. A
 * piece that can't be divided is left for the next time unless it has half of the time or more. What
 * has to be awaited ends the time, and is given to `waits`.
 */
export function workFor<Result>(
  steps: Iterator<unknown, Result>,
  ms: number,
  waits?: (coming: Promise<unknown>) => void,
): { readonly value: Result } | undefined {
  const begun = performance.now();
  let time: number;
  do {
    const step = steps.next();
    if (step.done) return step;
    if (step.value instanceof Promise) {
      waits?.(step.value);
      return undefined;
    }
    time = step.value === "long" ? ms / 2 : ms;
  } while (performance.now() - begun < time);
  return undefined;
}

/** Unlike a timer, a message isn't held back for a second while the page is in the background. */
function nextTask(): Promise<unknown> {
  const { port1, port2 } = new MessageChannel();
  const arrived = new Promise(resolve => {
    port1.onmessage = resolve;
  });
  port2.postMessage(null);
  return arrived.finally(() => port1.close());
}

const slice = 50; // ms; whoever waits longer for an answer notices it

/**
 * Does long work a little at a time, so that the page draws and answers meanwhile. Short work is done
 * without a pause.
 */
export async function inSlices<Result>(steps: Iterator<unknown, Result>): Promise<Result> {
  for (;;) {
    const end = performance.now() + slice;
    do {
      const { done, value } = steps.next();
      if (done) return value;
    } while (performance.now() < end);
    await nextTask();
  }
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

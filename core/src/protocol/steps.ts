/**
 * Long work that may pause at each `yield`, so that a page can answer its user meanwhile. `"long"`
 * announces a piece that can't be divided, for which a page should still have most of a frame. The
 * work waits for a promise: code that it needs is on its way.
 */
export type Steps<Result> = Generator<undefined | "long" | Promise<void>, Result, void>;

/** Does the work without a pause. */
export function finish<Result>(steps: Steps<Result>): Result {
  for (;;) {
    const { done, value } = steps.next();
    if (done) return value;
    if (value instanceof Promise) throw new Error("work without a pause can't wait for code");
  }
}

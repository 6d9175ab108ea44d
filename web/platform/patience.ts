import { StorageFault } from "./storageFault.ts";

/** The time limit for an answer once a request was left without one. */
const silentMs = 200;

/** Waits for a storage that may never answer; what waits for it goes on with an error then. */
export class Patience {
  private silent = false;

  constructor(
    private readonly whose: string,
    private readonly longestMs: number,
  ) {}

  /** `late` gets an answer that comes when nobody waits for it any more. */
  async wait<Answer>(
    request: Promise<Answer>,
    ms = this.longestMs,
    late: (answer: Answer) => void = () => {},
  ): Promise<Answer> {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const refusal = new Promise<never>((_, reject) => {
      timer = setTimeout(
        () => {
          // a shorter limit says only that the caller didn't want to wait
          if (ms >= this.longestMs) this.silent = true;
          reject(new StorageFault("silent", `the ${this.whose} storage does not answer`));
          request
            .then(answer => {
              this.silent = false;
              late(answer);
            })
            .catch(() => {});
        },
        this.silent ? Math.min(silentMs, ms) : ms,
      );
    });
    try {
      return await Promise.race([request, refusal]);
    } finally {
      clearTimeout(timer);
    }
  }
}

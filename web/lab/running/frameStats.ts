const binMs = 0.5;
const binCount = 400;
const maxLongFrames = 20_000;
/** A longer pause is no frame: the page was hidden or the machine slept. */
const pauseMs = 2000;

/** How the page's frames came; times are in milliseconds. */
export interface FrameSummary {
  /** Seconds from the first frame to the last. */
  seconds: number;
  frames: number;
  fpsMean: number;
  frameMsP50: number;
  frameMsP95: number;
  frameMsP99: number;
  frameMsMax: number;
  /** Frames that took longer than one and a half refreshes of the display. */
  slow: number;
  over33: number;
  over50: number;
  over100: number;
  /** Refreshes of the display that brought no new frame. */
  droppedEstimate: number;
  refreshMs: number;
  renders: number;
  renderMsMean: number;
  renderMsMax: number;
  /** The scripts' memory, where the browser tells. */
  jsHeapMB?: number;
  jsHeapPeakMB?: number;
}

/** Counts the page's frames by their length, at the same small cost however long the page is open. */
export class FrameStats {
  private readonly bins = new Uint32Array(binCount);
  /** The lengths that no bin holds. */
  private long: number[] = [];
  private first: number | undefined;
  private last = 0;
  private frames = 0;
  private sum = 0;
  private max = 0;
  private over33 = 0;
  private over50 = 0;
  private over100 = 0;
  private renders = 0;
  private renderSum = 0;
  private renderMax = 0;
  private heapPeak = 0;

  /** Counts a frame at this time, unless it ends a pause, and gives the time since the one before. */
  frame(now: number, paused = false): number {
    const ms = this.first === undefined || paused ? 0 : now - this.last;
    this.first ??= now;
    this.last = now;
    if (ms <= 0 || ms >= pauseMs) return ms;
    this.frames++;
    this.sum += ms;
    this.max = Math.max(this.max, ms);
    const bin = Math.floor(ms / binMs);
    if (bin < binCount) this.bins[bin]!++;
    else if (this.long.length < maxLongFrames) this.long.push(ms);
    if (ms > 33.4) this.over33++;
    if (ms > 50) this.over50++;
    if (ms > 100) this.over100++;
    return ms;
  }

  noteRender(ms: number): void {
    this.renders++;
    this.renderSum += ms;
    this.renderMax = Math.max(this.renderMax, ms);
  }

  heapMB(): number | undefined {
    const { memory } = performance as { memory?: { usedJSHeapSize: number } };
    if (!memory) return undefined;
    const heap = memory.usedJSHeapSize / 1048576;
    this.heapPeak = Math.max(this.heapPeak, heap);
    return heap;
  }

  /** The length that this share of the frames stayed below. */
  quantile(share: number): number {
    if (this.frames === 0) return 0;
    const rank = Math.min(this.frames - 1, Math.floor(share * this.frames));
    let below = 0;
    for (let bin = 0; bin < binCount; bin++) {
      below += this.bins[bin]!;
      if (below > rank) return (bin + 0.5) * binMs;
    }
    return [...this.long].sort((a, b) => a - b)[rank - below] ?? this.max;
  }

  summary(): FrameSummary {
    const heap = this.heapMB();
    // most frames take one refresh, so the quicker ones tell its length
    const refresh = Math.min(Math.max(this.quantile(0.25) || 16.67, 6.5), 33.4);
    let slow = 0;
    let dropped = 0;
    const judge = (ms: number, count: number) => {
      if (ms <= 1.5 * refresh) return;
      slow += count;
      dropped += count * Math.max(0, Math.round(ms / refresh) - 1);
    };
    for (const [bin, count] of this.bins.entries()) judge((bin + 0.5) * binMs, count);
    for (const ms of this.long) judge(ms, 1);
    return {
      seconds: (this.last - (this.first ?? this.last)) / 1000,
      frames: this.frames,
      fpsMean: this.sum === 0 ? 0 : (this.frames * 1000) / this.sum,
      frameMsP50: this.quantile(0.5),
      frameMsP95: this.quantile(0.95),
      frameMsP99: this.quantile(0.99),
      frameMsMax: this.max,
      slow,
      over33: this.over33,
      over50: this.over50,
      over100: this.over100,
      droppedEstimate: dropped,
      refreshMs: refresh,
      renders: this.renders,
      renderMsMean: this.renders === 0 ? 0 : this.renderSum / this.renders,
      renderMsMax: this.renderMax,
      ...(heap === undefined ? {} : { jsHeapMB: heap, jsHeapPeakMB: this.heapPeak }),
    };
  }

  reset(): void {
    Object.assign(this, new FrameStats());
  }
}

/** Tells from blocks of frames whether the page draws too slowly to work with. */
export class SlowFrameGovernor {
  readonly slowMs = 40;
  readonly window = 90;
  private samples: number[] = [];

  /** Takes a frame's length. Returns true when a block is full and half of its frames were slow. */
  push(ms: number): boolean {
    if (!(ms > 0 && ms <= 1000)) return false;
    this.samples.push(ms);
    if (this.samples.length < this.window) return false;
    const sorted = this.samples.sort((a, b) => a - b);
    this.samples = [];
    return sorted[this.window / 2]! > this.slowMs;
  }

  reset(): void {
    this.samples = [];
  }
}

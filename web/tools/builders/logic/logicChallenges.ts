import type { BuilderRunContext } from "../../../../core/src/builders/common.ts";
import {
  type LogicChallengeResult,
  runLogicChallenge,
} from "../../../../core/src/builders/logic/challenge.ts";
import type { LogicCompileResult } from "../../../../core/src/builders/logic/compile.ts";
import type { LogicOffer } from "../../../../core/src/builders/logic/offer.ts";
import type { LogicChallenge, LogicDesign } from "../../../../core/src/lesson/builderTasks.ts";
import type { ChallengeState } from "../../../platform/index.ts";
import { recordMet } from "../../editing/challengeCards.ts";

/** The circuit that the challenges judge. */
export interface JudgedCircuit {
  design: LogicDesign;
  compiled: LogicCompileResult;
  /** It is still a ready example of the lesson. */
  assisted: boolean;
}

const rest = 150; // ms that the circuit rests before the challenges are tried on it

/** Which challenges the learner's circuits have met, and why the others aren't met. */
export class LogicChallenges {
  readonly solved: Record<string, ChallengeState>;
  /** The challenges whose reason the learner has asked for, the latest last. */
  readonly asked = new Set<string>();
  private results = new Map<string, LogicChallengeResult>();
  /** Met, but not yet told. */
  private met: LogicChallenge[] = [];
  private timer: ReturnType<typeof setTimeout> | undefined;

  /** `judged` hears of the challenges that are met for the first time or first met alone. */
  constructor(
    private readonly context: BuilderRunContext,
    readonly list: readonly LogicChallenge[],
    private readonly offer: LogicOffer,
    saved: Readonly<Record<string, ChallengeState>>,
    private readonly judged: (met: readonly LogicChallenge[]) => void,
  ) {
    this.solved = { ...saved };
  }

  record(id: string): ChallengeState | undefined {
    return Object.hasOwn(this.solved, id) ? this.solved[id] : undefined;
  }

  result(id: string): LogicChallengeResult | undefined {
    return this.results.get(id);
  }

  /** Forgets the results of the previous circuit. */
  private forget(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.results = new Map();
  }

  /**
   * Tries all challenges once the circuit rests, one after another so that the page can go on
   * between them.
   */
  judgeSoon(circuit: JudgedCircuit): void {
    this.forget();
    const go = (index: number) => {
      this.timer = undefined;
      const challenge = this.list[index];
      if (!challenge) {
        this.tell();
        return;
      }
      this.judge(challenge, circuit);
      this.timer = setTimeout(go, 0, index + 1);
    };
    this.timer = setTimeout(go, rest, 0);
  }

  /** Tries all challenges at once. */
  judgeNow(circuit: JudgedCircuit): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    for (const challenge of this.list) this.judge(challenge, circuit);
    this.tell();
  }

  /** Judges at once the challenges that still wait, and tells the results. */
  finish(circuit: JudgedCircuit): void {
    if (this.timer !== undefined) this.judgeNow(circuit);
  }

  private tell(): void {
    const { met } = this;
    this.met = [];
    this.judged(met);
  }

  private judge(challenge: LogicChallenge, { design, compiled, assisted }: JudgedCircuit): void {
    const { id } = challenge;
    if (!compiled.ok) return;
    const result =
      this.results.get(id) ??
      runLogicChallenge(this.context, design, compiled, this.offer, challenge);
    this.results.set(id, result);
    if (result.solved && recordMet(this.solved, id, assisted)) this.met.push(challenge);
  }
}

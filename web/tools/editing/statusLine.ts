import type { Telling } from "../../page/pageStatus.ts";

/**
 * The kinds of message in the status line: a refusal, a hint while a step waits for its second
 * half, a note that something has happened, or that a run goes on.
 */
export type Standing = "refusal" | "hint" | "note" | "run";

/** The page's status line as an editor writes it: what no longer holds is taken back. */
export class StatusLine {
  private standing: Standing | null = null;

  constructor(private readonly write: (text: Telling, error?: boolean, done?: boolean) => void) {}

  say(text: Telling, standing: Standing = "note"): void {
    this.standing = standing;
    this.write(text, standing === "refusal");
  }

  /** Tells the learner of a success. */
  praise(text: string): void {
    this.standing = "note";
    this.write(text, false, true);
  }

  clear(): void {
    this.standing = null;
    this.write("");
  }

  /** Clears the line if it says something of this kind; returns whether it did. */
  settle(standing: Standing): boolean {
    if (this.standing !== standing) return false;
    this.clear();
    return true;
  }
}

/**
 * Why the status line says what it says: something was refused, a step that was begun waits for the
 * next one, or something has happened.
 */
export type Standing = "refusal" | "hint" | "note";

/** The page's status line as an editor writes it: what no longer holds is taken back. */
export class StatusLine {
  private standing: Standing | null = null;

  constructor(private readonly write: (text: string, error?: boolean) => void) {}

  say(text: string, standing: Standing = "note"): void {
    this.standing = standing;
    this.write(text, standing === "refusal");
  }

  clear(): void {
    this.standing = null;
    this.write("");
  }

  /** Clears the line if that is why it says something; returns whether it was. */
  settle(standing: Standing): boolean {
    if (this.standing !== standing) return false;
    this.clear();
    return true;
  }
}

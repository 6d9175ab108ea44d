export type SaveState = "clean" | "dirty" | "saving" | "saved" | "error";

/**
 * Tracks whether the learner's latest change is saved. Every save belongs to a revision, so saves
 * may end in any order without an old one changing the state of newer work.
 */
export class SaveTracker {
  /** The number of changes so far. */
  revision = 0;
  /** The latest revision that is known to be stored. */
  confirmed = 0;
  /** Why the latest work could not be saved. */
  error: string | undefined;
  private readonly pending = new Set<number>();
  /** Nothing was changed, saved or restored since the page started. */
  private untouched = true;

  get state(): SaveState {
    if (this.pending.size > 0) return "saving";
    if (this.error !== undefined) return "error";
    if (this.untouched) return "clean";
    return this.confirmed >= this.revision ? "saved" : "dirty";
  }

  change(): void {
    this.untouched = false;
    this.revision++;
    this.error = undefined;
  }

  /** Called when the open work equals the stored work. */
  stored(): void {
    this.untouched = false;
    this.confirmed = this.revision;
    this.error = undefined;
  }

  /** Begins a save and returns its revision. */
  begin(): number {
    this.pending.add(this.revision);
    return this.revision;
  }

  done(revision: number): void {
    this.untouched = false;
    this.pending.delete(revision);
    this.confirmed = Math.max(this.confirmed, revision);
    if (this.confirmed >= this.revision) this.error = undefined;
  }

  fail(revision: number, message: string): void {
    this.pending.delete(revision);
    if (this.confirmed < this.revision) this.error = message;
  }
}

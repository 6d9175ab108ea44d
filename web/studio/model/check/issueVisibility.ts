import type { IssuePlace, StudioSection } from "./issues.ts";

/** The name of a place, which the field of the form carries too. */
export function placeKey({ section, index, field }: IssuePlace): string {
  return [section, index ?? "", field ?? ""].join(":");
}

/**
 * Decides which issues an author sees: those of fields that were worked on, and of sections that
 * were meant to be finished. A new lesson would otherwise open full of complaints.
 */
export class IssueVisibility {
  private readonly touched = new Set<string>();
  private readonly tried = new Set<StudioSection>();
  private everything = false;

  get all(): boolean {
    return this.everything;
  }

  touch(key: string): void {
    this.touched.add(key);
  }

  attempt(section: StudioSection): void {
    this.tried.add(section);
  }

  attemptAll(): void {
    this.everything = true;
  }

  attempted(section: StudioSection): boolean {
    return this.everything || this.tried.has(section);
  }

  reset(): void {
    this.touched.clear();
    this.tried.clear();
    this.everything = false;
  }

  shows(place: IssuePlace): boolean {
    if (this.attempted(place.section) || this.touched.has(placeKey(place))) return true;
    const item = placeKey({ ...place, field: "" });
    if (this.touched.has(item)) return true;
    // an issue of a whole item shows with any of its fields
    return !place.field && [...this.touched].some(key => key.startsWith(item));
  }
}

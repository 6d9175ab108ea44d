import type { OptionsLack, OptionsReview } from "../../engines/designKind.ts";
import { isOffered } from "../../engines/editRules.ts";
import { idsOf, type PackReview } from "./review.ts";

/** Reports problems of one design editor's options, with pointers into them. */
export class EditorOptionsReview implements OptionsReview {
  constructor(
    private readonly review: PackReview,
    private readonly place: string,
  ) {}

  refuse(message: string, pointer = ""): void {
    this.review.report("EDITOR_OPTIONS", message, this.place + pointer);
  }

  lacks(_what: OptionsLack, message: string): void {
    this.refuse(message);
  }

  known(...[ids, list, items, what]: Parameters<OptionsReview["known"]>): void {
    const existing = idsOf(items);
    ids?.forEach((id, k) => {
      if (existing.has(id)) return;
      const message = `${what}'${id}' does not exist`;
      this.review.report("REF_UNKNOWN", message, `${this.place}/${list}/${k}`);
    });
  }

  needs<Operation extends string>(
    allowed: readonly Operation[],
    needs: readonly [
      operation: Operation,
      what: string,
      ...lists: (readonly unknown[] | undefined)[],
    ][],
  ): void {
    for (const [operation, what, ...lists] of needs) {
      if (!allowed.includes(operation) || lists.every(isOffered)) continue;
      this.refuse(`the operation '${operation}' needs the ${what} offered`);
    }
  }
}

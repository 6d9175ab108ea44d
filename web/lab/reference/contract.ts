export type { ReferenceView } from "../../tools/editing/referenceView.ts";

/** What a diagram of a lesson's own circuit asks of its page. */
export interface ReferenceHost {
  lang(): string;
  params(): Readonly<Record<string, number>>;
  /** A measured value with its unit; "-" when there is none. */
  quantity(value: number | undefined, unit: string): string;
}

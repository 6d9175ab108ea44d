import type { GeneralReason, Reason, Refusal } from "../../../core/src/protocol/refusal.ts";
import { type LabKey, labText } from "../../i18n/labTexts.ts";
import { formatPlainNumber } from "../../i18n/numbers.ts";
import { localUnit } from "../texts/units.ts";

/** What the text of a reason is written with. */
export interface ReasonWords {
  readonly lang: string;
  /** The reader's name for a thing of the design, by its kind and id. */
  name(kind: string, id: string): string;
}

type Values = Readonly<Record<string, string | number>>;

/** Fills the values into the text of a key. */
type Say = (key: LabKey, values?: Values) => string;

type ReasonNamed<Why extends Reason, Name> = Why extends unknown
  ? Name extends Why["reason"]
    ? Why
    : never
  : never;

/** The key of each reason's text, or what makes the text out of the reason's values. */
type ReasonTexts<Why extends Reason> = {
  readonly [Name in Why["reason"]]:
    | LabKey
    | ((why: ReasonNamed<Why, Name>, say: Say, words: ReasonWords) => string);
};

/** Says a refusal's reason in the reader's language; null for a reason that isn't among its texts. */
export type ReasonWriter = (refusal: Pick<Refusal, "why">, words: ReasonWords) => string | null;

/** Every reason of the type needs its text. */
export function reasonWriter<Why extends Reason>(texts: ReasonTexts<Why>): ReasonWriter {
  const byName = new Map(Object.entries(texts)) as ReadonlyMap<
    string,
    LabKey | ((why: Reason, say: Say, words: ReasonWords) => string)
  >;
  return ({ why }, words) => {
    const text = why && byName.get(why.reason);
    if (text === undefined) return null;
    const say: Say = (key, values) => labText(words.lang, key, values);
    return typeof text === "string" ? say(text) : text(why!, say, words);
  };
}

/** The reasons that all kinds share. */
export const generalReasons = reasonWriter<GeneralReason>({
  value: "ref_value",
  between: ({ lowest, highest }, say) =>
    say("ref_between", { lo: formatPlainNumber(lowest), hi: formatPlainNumber(highest) }),
  atLeast: ({ lowest }, say) => say("ref_atLeast", { lo: formatPlainNumber(lowest) }),
  atMost: ({ highest }, say) => say("ref_most", { hi: formatPlainNumber(highest) }),
  positive: "ref_positive",
  tooMany: ({ most }, say) => say("ref_many", { n: formatPlainNumber(most) }),
  needsOne: "ref_last",
  overlap: "ref_overlap",
  outside: "ref_outside",
  minBelowMax: "ref_minMax",
  timeOrder: "ref_order",
  missing: "ref_missing",
  runTooLong: ({ seconds }, say, { lang }) =>
    say("ref_runTime", { t: `${formatPlainNumber(seconds)} ${localUnit("s", lang)}` }),
  kept: "ref_kept",
  notOffered: "de_notOffered",
});

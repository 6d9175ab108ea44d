import { messageOf } from "../../core/src/protocol/error.ts";
import { studioText } from "../i18n/studioTexts.ts";
import { isFull } from "../platform/index.ts";

const worded: readonly (readonly [message: RegExp, key: string])[] = [
  [/draft is too large/, "store_large"],
  [/draft is damaged/, "store_damaged"],
  [/storage does not answer|no storage for pages/, "store_none"],
  [/drafts are too large|at most \d+ drafts/, "store_backup"],
];

/** Why the device didn't keep or give back a draft, in the author's words where there are any. */
export function storeFailure(failure: unknown, lang: string): string {
  const message = messageOf(failure);
  const key = isFull(failure)
    ? "store_full"
    : worded.find(([pattern]) => pattern.test(message))?.[1];
  return key === undefined ? message : studioText(lang, key);
}

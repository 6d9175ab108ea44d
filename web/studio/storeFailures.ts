import { messageOf } from "../../core/src/protocol/error.ts";
import { studioText } from "../i18n/studioTexts.ts";
import { storageReason } from "../platform/index.ts";

const reasonKeys = {
  full: "store_full",
  none: "store_none",
  silent: "store_none",
  large: "store_large",
  damaged: "store_damaged",
  backup: "store_backup",
} as const;

/** Why the device didn't keep or give back a draft, in the author's words where there are any. */
export function storeFailure(failure: unknown, lang: string): string {
  const reason = storageReason(failure);
  return reason ? studioText(lang, reasonKeys[reason]) : messageOf(failure);
}

import { entryNames } from "../../documents/manifest.ts";
import type { PackReview } from "./review.ts";

const textMembers = new Set([
  "titleKey",
  "descriptionKey",
  "nameKey",
  "labelKey",
  "objectiveKey",
  "referenceKey",
  "summaryKey",
  "textKey",
  "hintKey",
  "offLabelKey",
  "onLabelKey",
]);

/** Reports text keys without a text in the pack's default language. */
export function checkTextKeys(review: PackReview): void {
  const { pack } = review;
  const strings = pack.locales.get(pack.manifest.defaultLocale);
  const walk = (value: unknown, way: string[]) => {
    if (typeof value !== "object" || value === null) return;
    for (const name of Object.keys(value)) {
      const member = (value as Readonly<Record<string, unknown>>)[name];
      way.push(name);
      if (!textMembers.has(name) || typeof member !== "string") walk(member, way);
      else if (!strings?.has(member)) {
        const message = `key '${member}' is missing from the default locale`;
        review.report("LOCALE_KEY_MISSING", message, way.join("/"));
      }
      way.pop();
    }
  };
  walk(pack.manifest, ["manifest.json#"]);
  for (const name of entryNames) {
    walk(pack[name], [`${name}#`]);
  }
}

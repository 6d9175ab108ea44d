import { labTexts } from "../../i18n/labTexts.ts";
import { tableText } from "../../i18n/localeTables.ts";

// The first family that a code belongs to speaks for it, so the exceptions to a prefix stand first.
const errorFamilies: readonly (readonly [key: string, codes: RegExp])[] = [
  [
    "err_unsafe",
    /^(PATH_(TRAVERSAL|ABSOLUTE|SYMLINK|SPECIAL_FILE)|DANGEROUS_(FILE_TYPE|CONTENT)|(SVG_)?ACTIVE_CONTENT|EXTERNAL_REFERENCE|UNSUPPORTED_FILE_TYPE)$/,
  ],
  ["err_damaged", /^(ZIP|ARCHIVE|PATH|CONTENTS)_/],
  [
    "err_damaged",
    /^(UNPACKED_TOO_LARGE|TOO_MANY_FILES|FILE_TOO_LARGE|HASH_MISMATCH|SIZE_MISMATCH|MISSING_FILE|UNDECLARED_FILE|MANIFEST_MISSING|JSON_INVALID|TEXT_INVALID|ROLE_COUNT|ENTRY_MISMATCH|PNG_INVALID)$/,
  ],
  ["err_version", /^(SCHEMA_UNSUPPORTED|INCOMPATIBLE_CORE|EXTENSION_REQUIRES_)/],
  ["err_engine_missing", /^ENGINE_(NOT_INSTALLED|VERSION|FEATURES|UNDECLARED)$/],
  ["err_too_large", /^(TEXTURE_TOO_LARGE|LIMIT_EXCEEDED|RESOURCE_UNDERDECLARED)$/],
  ["err_engine_refused", /^ENGINE_/],
  ["err_project", /^(PROJECT|SAVE|LOAD)_/],
  ["err_translation", /^TRANSLATION_/],
  // nothing is known about a lesson that couldn't be fetched
  ["off_lessonMissing", /^(SAMPLE_UNAVAILABLE|LESSON_NOT_KEPT)$/],
];

/** The key of the text that explains an error code to the learner. */
export function errorMessageKey(code: string): string {
  const own = `err_${code.toLowerCase()}`;
  if (tableText(labTexts.source, own) !== undefined) return own;
  return errorFamilies.find(([, codes]) => codes.test(code))?.[0] ?? "err_invalid";
}

/** Words a refusal for the learner, with the code for whoever is asked for help. */
export function errorText(tag: string, code: string): string {
  return `${labTexts.t(tag, errorMessageKey(code))} (${code})`;
}

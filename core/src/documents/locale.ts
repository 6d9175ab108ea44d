import {
  closed,
  documentSchema,
  localeKeyPattern,
  localeTagPattern,
  mapOf,
  text,
} from "./common.ts";

/** The texts of a pack in one language, by key. */
export interface PackLocale {
  locale: string;
  strings: Record<string, string>;
}

export const localeSchema = documentSchema(
  "vornpack/0.1/locale",
  "VORNALIS .vornpack locale file v0.1",
  closed({
    locale: { type: "string", pattern: localeTagPattern },
    strings: { ...(mapOf(text(4000), localeKeyPattern) as object), minProperties: 1 },
  }),
  {},
);

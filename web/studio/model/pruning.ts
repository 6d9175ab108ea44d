import type { StudioDraft } from "./draft.ts";
import { experimentOf, kindOf } from "./kinds.ts";

/** The lesson is about another design: what hangs on the old one follows it or goes. */
export function replaceSubject(draft: StudioDraft, design: object): void {
  const lesson = experimentOf(draft) as { design?: object } | null;
  if (!lesson) return;
  const before = lesson.design;
  lesson.design = design;
  if (before) kindOf(draft).follow?.(draft, before);
  pruneDraft(draft);
}

/**
 * Removes the settings and measured values of things that the lesson no longer has. The cases keep
 * their numbers for them: only those of things that are there are used, and no new thing gets the
 * id of an old one.
 */
export function pruneDraft(draft: StudioDraft): void {
  const experiment = experimentOf(draft);
  if (draft.passthrough || !experiment) return;
  const { adjustables, measured } = kindOf(draft).subject(draft) ?? {};
  if (!adjustables || !measured) return;
  const { params, measures } = experiment;
  if (params) {
    const settings = new Set<object>(adjustables.map(({ setting }) => setting));
    const records = new Set<unknown>(measured.map(({ record }) => record));
    keepOnly(params, param => settings.has(param));
    keepOnly(measures, measure => records.has(measure));
  }
  for (const { setting, value } of adjustables) {
    // numbers tied to a value may have changed it
    if ("ties" in setting) Object.assign(setting.ties as object, { value });
  }
}

/** The form's fields hold on to the list, so it stays the same one. */
function keepOnly<Item>(list: Item[], keep: (item: Item) => boolean): void {
  list.splice(0, list.length, ...list.filter(keep));
}

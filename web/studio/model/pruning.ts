import type { StudioDraft } from "./draft.ts";
import { experimentOf, kindOf } from "./kinds.ts";

/**
 * Removes the settings, measured values and expected results of things that the lesson no longer
 * has. Called after every change of what the lesson is about; tells whether anything went.
 */
export function pruneDraft(draft: StudioDraft): boolean {
  const kind = kindOf(draft);
  const experiment = experimentOf(draft);
  if (draft.passthrough || !experiment) return false;
  const state = () => JSON.stringify([experiment.params, experiment.measures, experiment.cases]);
  const before = state();
  const others = kind.prune?.(draft) ?? false;
  const subject = kind.subject(draft);
  if (!subject) return others;
  const { adjustables, measured } = subject;
  const isKnown = (items: readonly { id: string }[], id: string) =>
    items.some(item => item.id === id);
  const keep = <Value>(values: Record<string, Value>, items: readonly { id: string }[]) =>
    Object.fromEntries(Object.entries(values).filter(([id]) => isKnown(items, id)));
  const { params } = experiment;
  if (params) {
    const settings = new Set<object>(adjustables.map(({ setting }) => setting));
    const records = new Set<unknown>(measured.map(({ record }) => record));
    experiment.params = params.filter(param => settings.has(param));
    experiment.measures = experiment.measures.filter(measure => records.has(measure));
  }
  for (const { setting, value } of adjustables) {
    // numbers tied to a value may have changed it
    if ("ties" in setting) Object.assign(setting.ties as object, { value });
  }
  for (const item of experiment.cases) {
    item.values = keep(item.values, adjustables);
    // an inclined plane's measurements are only switched off, and may come back
    if (params) item.expected = keep(item.expected, measured);
  }
  return others || state() !== before;
}

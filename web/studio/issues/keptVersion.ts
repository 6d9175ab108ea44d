import type { StudioApp } from "../app.ts";
import { at } from "../form/context.ts";
import type { CheckReport } from "../model/check.ts";
import { type CompiledLesson, compileLesson } from "../model/compiler.ts";
import type { CheckIssue } from "../model/issues.ts";
import { openPackAsDraft } from "../model/opening.ts";
import type { DraftSource } from "../openDraft.ts";

/** An editor that only shows a mechanism may put its links together more exactly. */
const contentOf = ({ places: _places, ...lesson }: CompiledLesson): string =>
  JSON.stringify(lesson, (name, value) =>
    name === "guess" ? undefined : value instanceof Map ? [...value] : value,
  );

interface Original {
  readonly manifest: CompiledLesson["manifest"];
  readonly content: string;
}

const originals = new WeakMap<DraftSource, Original | null>();

/** What the file says that the draft was opened from, as the Studio itself would write it. */
function originalOf({ engines, registry }: StudioApp, source: DraftSource): Original | null {
  let original = originals.get(source);
  if (original === undefined) {
    const opened = openPackAsDraft(source.bytes, registry);
    const lesson = opened.ok ? compileLesson(opened.draft, engines) : null;
    original = lesson && { manifest: lesson.manifest, content: contentOf(lesson) };
    originals.set(source, original);
  }
  return original;
}

/** Advises the author of a changed lesson that the Lab would take for the one it was made from. */
export function keptVersion(app: StudioApp, { generated }: CheckReport): CheckIssue[] {
  const { source } = app.open;
  const original = source && originalOf(app, source);
  const { id, version } = generated.manifest;
  if (original?.manifest.id !== id || original.manifest.version !== version) return [];
  if (original.content === contentOf(generated)) return [];
  return [{ level: "advice", code: "version_kept", where: at("info", "version") }];
}

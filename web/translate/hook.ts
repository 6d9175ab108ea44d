import type { TranslationWorkbench } from "./app.ts";
import { workProgress, workStatus } from "./problems.ts";

/** Returns the object `__workbench` on the window, by which automation reads the page. */
export function testHook(app: TranslationWorkbench) {
  return {
    state: () => {
      const { subject, work, rows } = app;
      if (!subject || !work) return null;
      return {
        kind: subject.kind,
        namespace: subject.kind === "interface" ? subject.namespace : null,
        target: work.target,
        progress: workProgress(subject, work),
        status: workStatus(subject, work),
        page: rows.page,
        shown: [...rows.shown],
      };
    },
    frameReady: () => app.preview.ready,
    lastExport: () => app.handoff.lastExport,
    lesson: () => app.lesson && { id: app.lesson.pack.manifest.id, file: app.lesson.file },
  };
}

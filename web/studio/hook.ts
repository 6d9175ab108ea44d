import { sha256Hex, toBase64 } from "../platform/index.ts";
import type { StudioApp } from "./app.ts";
import { contentLanguages } from "./pageTexts.ts";
import { runsGoOn } from "./panels/backgroundRuns.ts";
import type { StudioPanel } from "./panels/slots.ts";

/** Returns the object `__studio` on the window, by which automation reads the Studio. */
export function testHook(app: StudioApp): object {
  const panel = (kind: string, key: string) => app.panels.ofKind(kind).get(key);
  /** A section has one board at the most. */
  const board = () => [...app.panels.ofKind("circuit").values()][0];
  const keys = (kind: string) => () => [...app.panels.ofKind(kind).keys()];
  const design = (kind: string) => (key: string) =>
    structuredClone(panel(kind, key)?.design) ?? null;
  const analysis = (kind: string) => (key: string) => panel(kind, key)?.analysis?.() ?? null;
  const point = (kind: string) => (key: string, place: unknown) => pointOf(panel(kind, key), place);
  const challenges = (member: "design" | "kin" | "logic") => () =>
    app.draft[member] ? (app.report?.challenges ?? []) : [];

  return {
    draft: () => structuredClone(app.draft),
    textsPreview: () => app.textsPreview,
    contentTexts: () => [
      ...textsIn(app.draft),
      ...app.panels
        .all()
        .flatMap(({ pack }) => [...(pack?.locales.values() ?? [])].flatMap(t => [...t.values()])),
    ],
    contentLanguages: () => contentLanguages(app),
    report: () => {
      const { issues = [], examples = [], cases = [], bytes = null } = app.report ?? {};
      return {
        errors: issues
          .filter(({ level }) => level === "error")
          .map(({ code, where, vars }) => ({ code, where, vars })),
        advice: issues.filter(({ level }) => level !== "error").map(({ code }) => code),
        examples: examples.map(({ id, solves }) => ({ id, solves })),
        cases,
        size: bytes?.length ?? 0,
        sha256: bytes && sha256Hex(bytes),
      };
    },
    bytes: () => (app.report?.bytes ? toBase64(app.report.bytes) : null),
    section: () => app.open.section,
    saves: () => app.saving.count,
    uid: () => app.open.uid,
    lastExport: () => app.open.lastExport,
    point: (place: unknown) => pointOf(board(), place),
    boardDesign: () => structuredClone(board()?.design) ?? null,
    preview3d: () => analysis("slope")("preview"),
    taskCases: () => [...(app.report?.taskCases ?? [])].map(([id, cases]) => ({ id, cases })),
    designPanels: keys("design"),
    designOf: design("design"),
    designPoint: point("design"),
    designValues: analysis("design"),
    designChecks: challenges("design"),
    packInfo: () => document.getElementById("sInfo")?.textContent ?? null,
    kinPanels: keys("mechanism"),
    kinOf: design("mechanism"),
    kinMarker: point("mechanism"),
    kinAnalysis: analysis("mechanism"),
    kinChecks: challenges("kin"),
    kinUnfit: (key: string) => panel("mechanism", key)?.unfit ?? null,
    logicPanels: keys("logic"),
    logicOf: design("logic"),
    logicPoint: point("logic"),
    logicAnalysis: analysis("logic"),
    logicChecks: challenges("logic"),
    /** Every edit has been checked and stored, and no run goes on in the background. */
    settled: () => !app.checking.pending && !app.saving.dirty && !runsGoOn(),
    recheck: () => void app.checking.now(),
    drafts: async () =>
      Promise.all(
        (await app.store.list()).map(async ({ uid, title }) => {
          const record = await app.store.get(uid);
          return {
            uid,
            title,
            engine: record?.draft.engine ?? null,
            version: record?.draft.info.version ?? null,
            examples: record?.draft.examples.length ?? 0,
            source: record?.source?.name ?? null,
          };
        }),
      ),
  };
}

function pointOf(panel: StudioPanel | undefined, place: unknown) {
  panel?.root.querySelector(".editor-drawing")?.scrollIntoView({ block: "center" });
  return panel?.screenPoint?.(place as never) ?? null;
}

function textsIn(value: unknown): string[] {
  if (typeof value === "string") return [value];
  return typeof value === "object" && value !== null ? Object.values(value).flatMap(textsIn) : [];
}

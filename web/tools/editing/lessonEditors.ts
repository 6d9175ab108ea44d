import type { LessonPack } from "../../../core/src/lesson/pack.ts";
import type { EditorFactory } from "./lessonEditor.ts";

/** Fetches the factory of the pack's editor; a lesson without an editor stays guided. */
export type EditorSource = (pack: LessonPack) => Promise<EditorFactory | undefined>;

/**
 * The editors by the member of the lesson document that asks for one, the first that applies; each
 * is fetched when a lesson needs it.
 */
export const lessonEditors: ReadonlyMap<string, EditorSource> = new Map<string, EditorSource>([
  [
    "designEditor",
    async pack => (await import("../design/designEditorHost.ts")).designEditor(pack),
  ],
  [
    "builder",
    async () => {
      const { CircuitBuilderHost } = await import("../builders/circuit/circuitBuilderHost.ts");
      return context => new CircuitBuilderHost(context);
    },
  ],
  [
    "logicBuilder",
    async () => {
      const { LogicEditor } = await import("../builders/logic/logicEditor.ts");
      return context => new LogicEditor(context);
    },
  ],
  [
    "mechanismBuilder",
    async () => {
      const { MechanismEditor } = await import("../builders/mechanism/mechanismEditor.ts");
      return context => new MechanismEditor(context);
    },
  ],
]);

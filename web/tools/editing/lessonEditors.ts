import type { EditorFactory } from "./lessonEditor.ts";

/**
 * The editors by the member of the lesson document that asks for one, the first that applies; each
 * is fetched when a lesson needs it.
 */
export const lessonEditors: ReadonlyMap<string, () => Promise<EditorFactory>> = new Map([]);

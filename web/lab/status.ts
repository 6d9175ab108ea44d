import type { PackProblem } from "../../core/src/lesson/pack.ts";
import { messageOf, plainMessage, VornError } from "../../core/src/protocol/error.ts";
import { labText } from "../i18n/labTexts.ts";
import { byId, setText } from "../page/dom.ts";
import { errorText } from "../tools/texts/refusals.ts";
import { showToast, type ToastKind } from "../tools/widgets/toast.ts";
import type { LabApp } from "./app.ts";
import { openFiles } from "./controls.ts";

/** A text, or what writes it in the language that the page has then. */
export type Telling = string | (() => string);

/** What the status line says. */
export interface Said {
  text: string;
  /** Writes the text anew. */
  again?: () => string;
  /** The last action was refused, and the text says why. */
  refused: boolean;
}

/** Shows a message in the status line. */
export function setStatus(app: LabApp, telling: Telling, refused = false): void {
  const spoken = typeof telling === "function";
  const text = spoken ? telling() : telling;
  app.said = { text, refused, ...(spoken && { again: telling }) };
  const line = byId("status");
  setText(line, text);
  line.className = refused ? "error" : "";
}

/**
 * The page has another language now. What can be said in it is said again; the rest told of a moment
 * that has passed, or stands in the editor's cards as well.
 */
export function translateStatus(app: LabApp): void {
  const { again, refused } = app.said;
  app.setStatus(again ?? "", again && refused);
}

/** "Label: file name", the name kept from translation and from right-to-left order. */
export function setStatusFile(app: LabApp, label: string, fileName: string): void {
  app.said = { text: `${label}: ${fileName}`, refused: false };
  const name = document.createElement("span");
  name.translate = false;
  name.dir = "ltr";
  // a name can hold signs that turn the letters after them, and read as another file's
  name.textContent = fileName.replace(/[\u202a-\u202e\u2066-\u2069]/g, "");
  const line = byId("status");
  line.className = "";
  line.replaceChildren(`${label}: `, name);
}

/** A short notice over the page; with `details`, a failure leads to the package check. */
export function say(app: LabApp, text: string, kind: ToastKind = "info", details = false): void {
  if (text === "") return;
  const action =
    details && kind === "bad"
      ? { label: labText(app.lang, "nav_details"), run: () => openFiles(app, "reportCard") }
      : undefined;
  showToast(text, kind, action ? { action } : {});
}

/** Shows a message where it is seen even if the library or a dialog covers the status line. */
export function tell(app: LabApp, text: string, kind?: ToastKind): void {
  app.setStatus(text, kind === "bad");
  say(app, text, kind);
}

/** Shows that an import, a save or an export was refused; the package check has the details. */
export function fail(app: LabApp, error: PackProblem, text?: () => string): void {
  app.imports.rejected++;
  app.imports.lastError = error;
  const importFailed = () =>
    `${labText(app.lang, "importFailed")}: ${errorText(app.lang, error.code)}`;
  app.setStatus(text ?? importFailed, true);
  say(app, app.said.text, "bad", true);
  app.renderReport();
  byId<HTMLDetailsElement>("reportCard").open = true;
}

/** What the page fetches didn't come: the device has no connection. */
class Unreachable extends Error {}

/** Waits for what is fetched, and tells a lost connection from other failures. */
export async function reach<Fetched>(coming: Promise<Fetched>): Promise<Fetched> {
  try {
    return await coming;
  } catch (error) {
    throw new Unreachable(messageOf(error));
  }
}

/** Shows why a lesson didn't open. Nothing is wrong with one that only couldn't be fetched. */
export function refuseLesson(app: LabApp, thrown: unknown, code: string, where: string): void {
  if (thrown instanceof Unreachable) {
    const problem = problemOf(thrown, "SAMPLE_UNAVAILABLE", where);
    app.fail(problem, () => labText(app.lang, "off_lessonMissing"));
  } else {
    app.fail(problemOf(thrown, code, where));
  }
}

/** Returns what was thrown in the form of the package check. Plain exceptions get the given code and place. */
export function problemOf(thrown: unknown, code: string, where: string): PackProblem {
  if (!(thrown instanceof VornError)) return { code, message: messageOf(thrown), where };
  return { code: thrown.code, message: plainMessage(thrown), where: thrown.where || where };
}

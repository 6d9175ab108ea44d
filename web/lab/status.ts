import type { PackProblem } from "../../core/src/lesson/pack.ts";
import { messageOf, plainMessage, VornError } from "../../core/src/protocol/error.ts";
import { labText } from "../i18n/labTexts.ts";
import { byId, setText } from "../page/dom.ts";
import { errorText } from "../tools/texts/refusals.ts";
import { showToast, type ToastKind } from "../tools/widgets/toast.ts";
import type { LabApp } from "./app.ts";

/** Shows a message in the status line. */
export function setStatus(text: string, error = false): void {
  const line = byId("status");
  setText(line, text);
  line.className = error ? "error" : "";
}

/** Takes an error away that no longer holds. */
export function clearError(): void {
  if (byId("status").className === "error") setStatus("");
}

/** "Label: file name", the name kept from translation and from right-to-left order. */
export function setStatusFile(label: string, fileName: string): void {
  const name = document.createElement("span");
  name.translate = false;
  name.dir = "ltr";
  name.textContent = fileName;
  const line = byId("status");
  line.className = "";
  line.replaceChildren(`${label}: `, name);
}

/** A short notice over the page; with `details`, a failure leads to the package check. */
export function say(app: LabApp, text: string, kind: ToastKind = "info", details = false): void {
  if (text === "") return;
  const action =
    details && kind === "bad"
      ? { label: labText(app.lang, "nav_details"), run: () => app.openFiles("reportCard") }
      : undefined;
  showToast(text, kind, action ? { action } : {});
}

/** Shows a message where it is seen even if the library or a dialog covers the status line. */
export function tell(app: LabApp, text: string, kind?: ToastKind): void {
  app.setStatus(text, kind === "bad");
  app.say(text, kind);
}

/** Shows that an import, a save or an export was refused; the package check has the details. */
export function fail(app: LabApp, error: PackProblem, text?: string): void {
  app.importsRejected++;
  app.lastError = error;
  const shown = text ?? `${labText(app.lang, "importFailed")}: ${errorText(app.lang, error.code)}`;
  app.setStatus(shown, true);
  app.say(shown, "bad", true);
  app.renderReport();
  byId<HTMLDetailsElement>("reportCard").open = true;
}

/** What was thrown, in the form of the package check; code and place are for plain exceptions. */
export function problemOf(thrown: unknown, code: string, where: string): PackProblem {
  if (!(thrown instanceof VornError)) return { code, message: messageOf(thrown), where };
  return { code: thrown.code, message: plainMessage(thrown), where: thrown.where || where };
}

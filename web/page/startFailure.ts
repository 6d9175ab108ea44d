import { messageOf } from "../../core/src/protocol/error.ts";
import { labText } from "../i18n/labTexts.ts";
import { matchPreferredLanguage } from "../i18n/languageTags.ts";

/** Says in the page's status line that the page couldn't start, and why. */
export function showStartFailure(status: HTMLElement, error: unknown): void {
  // the page's own language may be what failed, so the device's is asked
  const lang = matchPreferredLanguage(navigator.languages) ?? "en";
  status.textContent = labText(lang, "startupFailed") + messageOf(error);
  status.className = "error";
  // shows the status line, which is hidden until the page works
  document.body.classList.add("failed");
  console.error(error);
}

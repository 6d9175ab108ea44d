import { labText } from "../i18n/labTexts.ts";
import { matchPreferredLanguage } from "../i18n/languageTags.ts";
import { byId } from "../page/dom.ts";
import { prepareNativeShell } from "../platform/index.ts";
import { LabApp } from "./app.ts";

const app = new LabApp();
app
  .start()
  .then(() => prepareNativeShell())
  .catch((error: unknown) => {
    // the page's own language may be what failed, so the device's is asked
    const lang = matchPreferredLanguage(navigator.languages) ?? "en";
    const status = byId("status");
    status.textContent =
      labText(lang, "startupFailed") + (error instanceof Error ? error.message : String(error));
    status.className = "error";
    // the panel that holds the status line is hidden while no lesson is open
    document.body.classList.add("failed");
    console.error(error);
  });

import { html, nothing, render } from "lit-html";
import type { PackCheckReport } from "../../../core/src/packs/check.ts";
import { labText } from "../../i18n/labTexts.ts";
import { byId } from "../../page/dom.ts";
import { errorText } from "../../tools/texts/refusals.ts";
import type { LabApp } from "../app.ts";

/** Shows the last package check and the last refusal. */
export function renderReport(app: LabApp): void {
  const { lang } = app;
  const { report, lastError } = app.imports;
  render(
    html`${report?.checks.map(check => checkRow(report, check, lang))}${
      lastError
        ? html`<div class="errbox">${errorText(lang, lastError.code)}<br><code lang="en" translate="no"
          >${lastError.code}: ${lastError.message}${lastError.where ? ` [${lastError.where}]` : ""}</code></div>`
        : nothing
    }`,
    byId("report"),
  );
}

function checkRow(
  { error }: PackCheckReport,
  check: PackCheckReport["checks"][number],
  lang: string,
) {
  const { id, ok, facts, detail } = check;
  const name = labText(lang, `chk_${id}`);
  const passed = () => (facts ? labText(lang, `chkd_${id}`, facts) : labText(lang, "chk_ok"));
  const refused = () => (error ? errorText(lang, error.code) : detail);
  return html`<div class="check"><span class=${ok ? "ok" : "no"}>${ok ? "✓" : "✗"}</span><div
    >${ok ? name : labText(lang, "chk_failedName", { name })}<small>${ok ? passed() : refused()}</small></div></div>`;
}

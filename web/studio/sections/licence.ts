import { html, nothing } from "lit-html";
import { live } from "lit-html/directives/live.js";
import type { StudioKey } from "../../i18n/studioTexts.ts";
import { at, type FormContext } from "../form/context.ts";
import { faults } from "../form/faults.ts";
import { licenseTable } from "../model/draft.ts";
import { placeKey } from "../model/issueVisibility.ts";

/** Each licence's terms in a sentence. */
const allowances: ReadonlyMap<string, StudioKey> = new Map<string, StudioKey>([
  ["CC-BY-4.0", "licHow_ccby"],
  ["CC-BY-SA-4.0", "licHow_ccbysa"],
  ["CC0-1.0", "licHow_cc0"],
  ["MIT", "licHow_mit"],
  ["Apache-2.0", "licHow_apache"],
]);
const suggested = "CC-BY-4.0";

/** Who may reuse the lesson. */
export function licence(form: FormContext) {
  const { info } = form.draft;
  // an opened lesson may have a licence of its own
  const offered = [...new Set([...licenseTable.keys(), info.license])];
  const choose = (id: string) => {
    // the text that was kept belongs to the old licence
    info.licenseText = null;
    info.license = id;
    form.changed();
  };
  const entry = (id: string) => {
    const known = licenseTable.get(id);
    const name = id.replace(/[^A-Za-z0-9]/g, "_");
    return html`<div class="lic">
      <input type="radio" name="licence" value=${id} id=${`lic_${name}`}
        aria-labelledby=${`licName_${name}`} aria-describedby=${`licHow_${name}`}
        .checked=${live(info.license === id)} @change=${() => choose(id)} />
      <label for=${`lic_${name}`}>
        <b id=${`licName_${name}`} lang="en" translate="no">${known ? `${id} · ${known.name}` : id}</b>
        ${id === suggested ? html`<span class="tag">${form.text("licSuggested")}</span>` : nothing}
        <span class="note" id=${`licHow_${name}`}>${form.text(allowances.get(id) ?? "licHow_other")}</span>
      </label>
      ${
        known
          ? html`<a id=${`licRead_${name}`} href=${known.url} target="_blank" rel="noopener noreferrer"
              >${form.text("licRead")}</a>`
          : nothing
      }
    </div>`;
  };
  const where = at("info", "license");
  return html`<div class="field licences" role="radiogroup" aria-labelledby="licTitle"
    data-where=${placeKey(where)}>
    <div class="flabel" id="licTitle">${form.text("licTitle")}</div>
    ${offered.map(entry)}
    <p class="note">${form.text("licNote")}</p>${faults(form, where)}
  </div>`;
}

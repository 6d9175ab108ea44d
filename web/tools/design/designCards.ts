import { html, nothing, type TemplateResult } from "lit-html";
import { type LessonPack, packText } from "../../../core/src/lesson/pack.ts";
import { labText } from "../../i18n/labTexts.ts";
import type { DesignChallenges } from "./challenges.ts";
import type { PanelResults } from "./panel.ts";
import { iconPart } from "./toolbar.ts";

/** The tasks of a design lesson, each with its check and what that has found. */
export function challengeCards(
  { list, isSolved }: Pick<DesignChallenges, "list"> & { isSolved(id: string): boolean },
  pack: LessonPack,
  lang: string,
  reason: (id: string) => string | null,
  check: (id: string) => void,
): TemplateResult {
  const item = ({ id, titleKey, textKey, hintKey }: DesignChallenges["list"][number]) => {
    const solved = isSolved(id);
    const why = reason(id);
    return html`<li id="ch_${id}" class="challenge ${solved ? "done" : ""}">
      <b>${solved ? "✓ " : ""}${packText(pack, titleKey, lang)}</b>
      <p>${packText(pack, textKey, lang)}</p>
      ${why === null ? nothing : html`<p id="dcr_${id}" class="note check-reason">${why}</p>`}
      ${
        solved
          ? html`<span class="done-mark">${labText(lang, "done")}</span>`
          : html`<button id="dc_${id}" type="button" class="btn" @click=${() => check(id)}
            >${labText(lang, "lb_check")}</button>`
      }
      ${
        hintKey === undefined
          ? nothing
          : html`<details>
              <summary>${labText(lang, "hint")}</summary>
              <p>${packText(pack, hintKey, lang)}</p>
            </details>`
      }
    </li>`;
  };
  return html`<ol class="challenges">${list.map(item)}</ol>`;
}

export const engineErrorBox = (text: string): TemplateResult =>
  html`<p id="deError" class="errbox">${text}</p>`;

export function resultCards(head: string, { lines, issues }: PanelResults): TemplateResult {
  return html`<p id="deState" class="note">${head}</p>
    <ul id="deLines" class="plain">${lines.map(line => html`<li>${line}</li>`)}</ul>
    ${issues.map(
      ({ text, error }, i) =>
        html`<p id="dei_${i}" class=${error ? "errbox" : "note"}
        >${error ? iconPart("warning") : nothing}<span>${text}</span></p>`,
    )}`;
}

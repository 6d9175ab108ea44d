import { html, type TemplateResult } from "lit-html";
import { findingBox } from "../editing/cardRows.ts";
import type { PanelResults } from "./panel.ts";

export const engineErrorBox = (text: string): TemplateResult =>
  html`<p id="deError" class="errbox">${text}</p>`;

export function resultCards(head: string, { lines, issues }: PanelResults): TemplateResult {
  return html`<p id="deState" class="note">${head}</p>
    <ul id="deLines" class="plain">${lines.map(line => html`<li>${line}</li>`)}</ul>
    ${issues.map(({ text, error }, i) => findingBox(`dei_${i}`, text, error))}`;
}

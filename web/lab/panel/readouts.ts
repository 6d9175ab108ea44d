import { html, nothing, render } from "lit-html";
import { pickPackLocale } from "../../../core/src/lesson/pack.ts";
import { entryOf } from "../../../core/src/protocol/entries.ts";
import type { MeasurementValues } from "../../../core/src/run/measure.ts";
import { labText } from "../../i18n/labTexts.ts";
import { formatPlainNumber } from "../../i18n/numbers.ts";
import { byId, setHidden } from "../../page/dom.ts";
import { type MeasurementRow, measurementRows } from "../../tools/texts/lessonTexts.ts";
import { quantity } from "../../tools/texts/quantity.ts";
import {
  type SpecialValueWords,
  specialValueText,
  specialValueWords,
} from "../../tools/texts/specialValues.ts";
import type { LabApp } from "../app.ts";

/** The strip over the stage has room for so many results. */
const stripSize = 4;

/** A measurement as the learner reads it. */
export interface Readout {
  id: string;
  label: string;
  value: string;
}

/** Reads the names of the lesson's measurements in the page's language. */
export function buildReadoutRows(app: LabApp): void {
  app.panel.measured = app.pack ? measurementRows(app.pack, app.lang) : [];
  updateReadouts(app);
}

/** The run's measurements, once it has made a step. */
export function measuredValues({ session }: LabApp): MeasurementValues | null {
  return session?.lastState ? session.measurements() : null;
}

export function readoutsNow(app: LabApp): Readout[] {
  const values = measuredValues(app);
  const words = specialValueWords(app.lang);
  const moving = app.session?.state === "running";
  return app.panel.measured.map(row => ({
    id: row.id,
    label: row.label,
    value: app.classroom.answersHidden ? "?" : values ? valueText(row, values, words, moving) : "-",
  }));
}

function valueText(
  { id, kind, count, unitId }: MeasurementRow,
  values: MeasurementValues,
  words: SpecialValueWords,
  moving: boolean,
): string {
  const value = entryOf(values, id);
  const special = specialValueText(kind, value, words);
  if (special !== null) return special;
  if (count && value !== undefined && Number.isInteger(value)) return formatPlainNumber(value);
  return quantity(value, unitId, moving);
}

/** Shows what is measured now, in the results and over the stage. */
export function updateReadouts(app: LabApp): void {
  const { pack, session, building, lang } = app;
  const rows = readoutsNow(app);
  const hidden = app.classroom.answersHidden ? labText(lang, "cls_hiddenValue") : nothing;
  render(
    rows.map(
      ({ id, label, value }) => html`<div><dt>${label}</dt>
        <dd id="m_${id}" aria-label=${hidden}>${value}</dd></div>`,
    ),
    byId("readouts"),
  );

  const strip = building ? [] : rows.slice(0, stripSize);
  const labelLanguage = pack ? pickPackLocale(pack, lang) : lang;
  render(
    strip.map(
      ({ label, value }) => html`<div class="rs-tile"><span class="rs-label" lang=${labelLanguage}
        >${label}</span><span class="rs-value">${value}</span></div>`,
    ),
    byId("resultsStrip"),
  );
  // the strip has its room before the run, or the picture would shrink at Start
  byId("resultsStrip").classList.toggle("waiting", !session?.lastState);
  setHidden(byId("resultsStrip"), strip.length === 0);
}

import { html, nothing, render } from "lit-html";
import type { LessonDocument } from "../../../core/src/lesson/lesson.ts";
import { type LessonPack, packText, pickPackLocale } from "../../../core/src/lesson/pack.ts";
import { roundTo } from "../../../core/src/protocol/math.ts";
import {
  decimalsOf,
  explanationTexts,
  formatLessonNumber,
  runPhase,
} from "../../../core/src/run/expressions.ts";
import type { MeasurementValues } from "../../../core/src/run/measure.ts";
import { resolveNumber } from "../../../core/src/run/resolve.ts";
import { type LabKey, labText } from "../../i18n/labTexts.ts";
import { isolateDirection, isRightToLeft } from "../../i18n/languageTags.ts";
import { formatPlainNumber, localizeDigits } from "../../i18n/numbers.ts";
import { byId, setHidden } from "../../page/dom.ts";
import {
  type FillWord,
  fillWords,
  measurementKind,
  type SpecialValueWords,
  specialValueText,
  specialValueWords,
} from "../../tools/texts/specialValues.ts";
import { localUnit } from "../../tools/texts/units.ts";
import type { LabApp } from "../app.ts";
import { measuredValues } from "./readouts.ts";

/** Shows the lesson's explanations of the run, and the selected body. */
export function renderExplanations(app: LabApp): void {
  const { pack, lang } = app;
  const note = exampleNote(app);
  const texts = explanationsNow(app);
  const locale = pack ? pickPackLocale(pack, lang) : lang;
  render(
    html`${note ? html`<p id="exampleNote" class="assistNote">${note}</p>` : nothing}${texts.map(
      text => html`<p lang=${locale}>${text}</p>`,
    )}`,
    byId("explain"),
  );
  setHidden(byId("explainCard"), !note && texts.length === 0);
  render(selectionLine(app), byId("selInfo"));
}

/** A finished ready example must not pass for the learner's own solution. */
function exampleNote({ building, fromCase, session, pack, lang }: LabApp): string {
  if (building || !pack || session?.state !== "stopped") return "";
  const example = pack.experiment.expected.find(({ id }) => id === fromCase);
  return example
    ? labText(lang, "exampleRun", { name: packText(pack, example.titleKey, lang) })
    : "";
}

function explanationsNow(app: LabApp): string[] {
  const { building, pack, session, params, lang } = app;
  if (building || !session || !pack?.lesson) return [];
  const measures = measuredValues(app);
  const words = measures
    ? specialWords(pack, pack.lesson, measures, specialValueWords(pickPackLocale(pack, lang)))
    : undefined;
  return explanationTexts(
    pack.lesson,
    runPhase(session.state),
    { params, measures, measureDecimals: timeDecimals(pack.experiment, params) },
    key => fillWords(packText(pack, key, lang), words?.get(key) ?? new Map()),
    (value, digits) => grouped(localizeDigits(formatLessonNumber(value, digits))),
  );
}

/** Measured times are made of those that were set: what is on from 2 s to 4.5 s is on for 2.5 s. */
function timeDecimals(
  { parameters, measurements }: LessonPack["experiment"],
  params: Readonly<Record<string, number>>,
): Map<string, number> {
  const set = parameters.filter(({ unit }) => unit === "s");
  const most = Math.max(0, ...set.map(({ id }) => decimalsOf(params[id] ?? 0)));
  return new Map(measurements.filter(({ unit }) => unit === "s").map(({ id }) => [id, most]));
}

/** Writes "12 000" like the lessons' own texts, which leave numbers of four digits whole. */
function grouped(number: string): string {
  return number.replace(
    /^(\P{Nd}*)(\p{Nd}{5,})/u,
    (_, sign: string, whole: string) =>
      sign + whole.replace(/(?<=\p{Nd})(?=(?:\p{Nd}{3})+$)/gu, "\u00a0"),
  );
}

/** By text key, the placeholders whose numbers stand for a word. */
function specialWords(
  { experiment }: LessonPack,
  lesson: LessonDocument,
  measures: MeasurementValues,
  words: SpecialValueWords,
): Map<string, Map<string, FillWord>> {
  const byText = new Map<string, Map<string, FillWord>>();
  for (const { textKey, values = {} } of lesson.explanations ?? []) {
    const fills = byText.get(textKey) ?? new Map<string, FillWord>();
    for (const [name, { expr }] of Object.entries(values)) {
      if (typeof expr === "number" || !("measure" in expr)) continue;
      const measurement = experiment.measurements.find(({ id }) => id === expr.measure);
      if (!measurement) continue;
      const { id, key, quantity, unit } = measurement;
      const kind = measurementKind(key ?? quantity, unit);
      const word = specialValueText(kind, measures[id], words);
      if (word === null) continue;
      // "after {t} s" reads "after — (not reached)"
      fills.set(
        name,
        kind === "yesno" ? { word, unit: false } : { word: `— (${word})`, unit: true },
      );
    }
    byText.set(textKey, fills);
  }
  return byText;
}

/** "Selected: block (moves, mass 2 kg)." and what can be done with it. */
function selectionLine(app: LabApp): string {
  const { pack, selected, session, lang, params } = app;
  const body = pack?.scene.bodies?.find(({ id }) => id === selected);
  if (!pack || !body) return "";
  const text = (key: LabKey) => labText(lang, key);
  const name = body.nameKey === undefined ? body.id : packText(pack, body.nameKey, lang);
  const kind = text(body.type === "static" ? "type_static" : "type_dynamic");
  let mass = "";
  if (session && body.type === "dynamic" && body.mass !== undefined) {
    const kilograms = resolveNumber(body.mass, params, body.id);
    mass = `, ${text("mass")} ${formatPlainNumber(roundTo(kilograms, 6))} ${localUnit("kg", lang)}`;
  }
  const hint = app.lesson?.tools.find(tool => tool.body === selected)?.hint;
  const shown = isRightToLeft(lang) ? isolateDirection(name) : name;
  return `${text("selected")}: ${shown} (${kind}${mass}).${hint ? ` ${hint}` : ""}`;
}

import { placeholderNames } from "../i18n/languageTags.ts";
import {
  checkLessonTranslation,
  LESSON_TRANSLATION_FORMAT,
  type LessonTranslation,
} from "../i18n/lessonTranslation.ts";
import {
  type InterfaceLocale,
  validateInterfaceLocale,
  withoutControlCharacters,
} from "../i18n/localeTables.ts";
import {
  type InterfaceSubject,
  type LessonSubject,
  subjectKeys,
  subjectSourceTexts,
  type TranslationSubject,
} from "./subject.ts";
import type { TranslationWork } from "./work.ts";

/** Something wrong with one text. An error keeps the file from being used. */
export interface TextProblem {
  level: "error" | "warning";
  code: string;
  detail?: string;
}

export interface WorkProgress {
  total: number;
  translated: number;
  errors: number;
  warnings: number;
}

export type WorkStatus = "partial" | "verified" | "needs-review";

/** The text as files may hold it: letters in one piece, nothing that can't be seen. */
export function cleanTranslationText(text: string): string {
  return withoutControlCharacters(text.normalize("NFC"));
}

/** Checks one text as the receiving page checks it in a whole file. */
export function textProblems(
  subject: TranslationSubject,
  key: string,
  text: string,
): TextProblem[] {
  const cleaned = cleanTranslationText(text);
  if (cleaned.trim() === "") return [];
  return subject.kind === "interface"
    ? interfaceProblems(subject, key, cleaned)
    : lessonProblems(subject, key, cleaned);
}

// The other members only make a well-formed file of the one text; what is found about them has no
// key.
const people = { translators: [{ name: "x" }], reviewers: [] };

function interfaceProblems(subject: InterfaceSubject, key: string, text: string): TextProblem[] {
  const table: InterfaceLocale = {
    language: "und",
    namespace: subject.namespace,
    status: "partial",
    ...people,
    updated: "",
    strings: { [key]: text },
  };
  return validateInterfaceLocale(table, subject.source)
    .filter(found => found.key === key)
    .map(({ problem, detail }) => ({
      level: "error",
      code: problem,
      ...(detail !== undefined && { detail }),
    }));
}

function lessonProblems(subject: LessonSubject, key: string, text: string): TextProblem[] {
  const { id, version } = subject.pack.manifest;
  const translation: LessonTranslation = {
    format: LESSON_TRANSLATION_FORMAT,
    formatVersion: "0.1",
    pack: { id, version },
    locale: "und",
    source: { locale: subject.sourceLocale, revision: "0".repeat(16) },
    status: "partial",
    ...people,
    strings: { [key]: text },
  };
  return checkLessonTranslation(translation, subject.pack)
    .filter(found => found.key === key)
    .map(({ level, code, detail }) => {
      // the check words this detail in English
      const names = code === "TRANSLATION_PLACEHOLDERS" ? namesOfBoth(subject, key, text) : detail;
      return { level, code, ...(names !== undefined && { detail: names }) };
    });
}

function namesOfBoth(subject: TranslationSubject, key: string, text: string): string {
  const source = subjectSourceTexts(subject).get(key) ?? "";
  return [source, text].map(one => placeholderNames(one).join(",") || "-").join(" / ");
}

/** A text together with what its check has found. */
interface CheckedText {
  readonly text: string;
  /** It holds more than blanks. */
  readonly translated: boolean;
  readonly problems: readonly TextProblem[];
  /** One of the problems is an error. */
  readonly faulty: boolean;
}

const untranslated: CheckedText = { text: "", translated: false, problems: [], faulty: false };
const checkedTexts = new WeakMap<TranslationSubject, Map<string, CheckedText>>();

function checkedTextsOf(subject: TranslationSubject): Map<string, CheckedText> {
  const known = checkedTexts.get(subject) ?? new Map<string, CheckedText>();
  checkedTexts.set(subject, known);
  return known;
}

/** Checks a text, or remembers: while one text is typed, the hundreds of others stay as they are. */
export function checkedText(
  subject: TranslationSubject,
  key: string,
  text: string | undefined,
): CheckedText {
  if (!text) return untranslated;
  const checked = checkedTextsOf(subject);
  let found = checked.get(key);
  if (found?.text !== text) {
    const translated = cleanTranslationText(text).trim() !== "";
    const problems = textProblems(subject, key, text);
    const faulty = problems.some(({ level }) => level === "error");
    found = { text, translated, problems, faulty };
    checked.set(key, found);
  }
  return found;
}

/** The keys of the texts that have an error, however many it has. */
export function faultyKeys(subject: TranslationSubject, { strings }: TranslationWork): string[] {
  return subjectKeys(subject).filter(key => checkedText(subject, key, strings.get(key)).faulty);
}

export function workProgress(subject: TranslationSubject, work: TranslationWork): WorkProgress {
  const keys = subjectKeys(subject);
  const progress = { total: keys.length, translated: 0, errors: 0, warnings: 0 };
  for (const key of keys) {
    const { translated, problems } = checkedText(subject, key, work.strings.get(key));
    if (translated) progress.translated++;
    for (const { level } of problems) progress[level === "error" ? "errors" : "warnings"]++;
  }
  return progress;
}

export function workStatus(
  subject: TranslationSubject,
  work: TranslationWork,
  { total, translated, errors } = workProgress(subject, work),
): WorkStatus {
  if (translated < total || errors > 0) return "partial";
  const vouched = work.reviewed && work.reviewers.some(({ name }) => name.trim() !== "");
  return vouched ? "verified" : "needs-review";
}

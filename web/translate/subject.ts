import type { LessonPack } from "../../core/src/lesson/pack.ts";
import { labTexts } from "../i18n/labTexts.ts";
import type { InterfaceLocale } from "../i18n/localeTables.ts";
import { studioTexts } from "../i18n/studioTexts.ts";

/** The interface texts of the Lab or of the Studio. */
export interface InterfaceSubject {
  readonly kind: "interface";
  readonly namespace: "lab" | "studio";
  readonly source: InterfaceLocale;
}

export interface LessonFile {
  readonly pack: LessonPack;
  readonly file: string;
  readonly bytes: Uint8Array;
}

/** The texts of one lesson. The subject keeps the lesson's file, whatever is chosen after it. */
export interface LessonSubject extends LessonFile {
  readonly kind: "lesson";
  readonly sourceLocale: string;
}

export type TranslationSubject = InterfaceSubject | LessonSubject;

/** The interface texts by namespace. */
export const interfaceTexts = { lab: labTexts, studio: studioTexts };

export function interfaceSubject(namespace: "lab" | "studio"): InterfaceSubject {
  return { kind: "interface", namespace, source: interfaceTexts[namespace].source };
}

export function subjectSourceLanguage(subject: TranslationSubject): string {
  return subject.kind === "lesson" ? subject.sourceLocale : subject.source.language;
}

const sourceTexts = new WeakMap<TranslationSubject, ReadonlyMap<string, string>>();

export function subjectSourceTexts(subject: TranslationSubject): ReadonlyMap<string, string> {
  let texts = sourceTexts.get(subject);
  if (!texts) {
    texts =
      subject.kind === "lesson"
        ? (subject.pack.locales.get(subject.sourceLocale) ?? new Map<string, string>())
        : new Map(Object.entries(subject.source.strings));
    sourceTexts.set(subject, texts);
  }
  return texts;
}

/** The keys of the texts to translate, in the order of the source. */
export function subjectKeys(subject: TranslationSubject): string[] {
  return [...subjectSourceTexts(subject)].filter(([, text]) => text !== "").map(([key]) => key);
}

import type { LessonPack } from "../core/src/lesson/pack.ts";
import { fileFault, readBytes } from "../core/src/node/files.ts";
import { print } from "../core/src/node/print.ts";
import { misuse } from "../core/src/node/vornpack.ts";
import { loadPack } from "../core/src/packs/loadPack.ts";
import { labEnglishTexts } from "../web/i18n/labTexts.ts";
import {
  checkLessonTranslation,
  LESSON_TRANSLATION_FORMAT,
  type LessonTranslation,
  readTranslationBytes,
} from "../web/i18n/lessonTranslation.ts";
import {
  type InterfaceLocale,
  tableState,
  validateInterfaceLocale,
} from "../web/i18n/localeTables.ts";
import { studioEnglishTexts } from "../web/i18n/studioTexts.ts";

/** The problems in words, for translators. Those that aren't listed bring their own words. */
const words: Readonly<Record<string, string>> = {
  complete_status: "texts are missing, so the status can only be 'partial'",
  control_chars: "holds invisible control characters",
  empty: "has no text",
  kept_in_source: "is listed in keptInSource, so its text must be the English one",
  language: "the language must be a tag such as sw, am-ET or zgh-Tfng",
  markup: "must not hold markup (angle brackets)",
  name_changed: "should keep the name of the part",
  not_nfc: "has letters in separate pieces (it isn't in Unicode's form NFC)",
  placeholders: "must hold the same {values} as the source",
  status: "the status must be verified, needs-review or partial",
  too_long: "is too long",
  unit_changed: "should keep the unit",
  unknown_key: "the source has no text under this key",
  verified_without_reviewer: "verified texts need the name of a reviewer",
};

interface Finding {
  readonly level?: "error" | "warning";
  readonly code: string;
  readonly key?: string;
  readonly detail?: string;
}

interface Checked {
  findings: Finding[];
  /** Describes the file in a few words. */
  summary: string;
}

/** Runs `vornpack translation …` and returns its exit code, 0 only when the file can be used. */
export function runTranslation([command, file, lesson, ...others]: string[]): number {
  if (command !== "check") return misuse("the only command for translations is 'check'");
  if (file === undefined) return misuse("name the translation to check");
  if (others.length > 0) return misuse("only one translation is checked at a time");
  print(file);
  let checked: Checked;
  try {
    checked = checkFile(file, lesson);
  } catch (error) {
    const fault = fileFault(error);
    if (fault === undefined) throw error;
    print(`  failed   ${fault}`);
    return 1;
  }
  const { findings, summary } = checked;
  for (const finding of findings) {
    const level = finding.level === "warning" ? "warning" : "failed ";
    print(`  ${level}  ${describe(finding)}`);
  }
  const failed = findings.some(({ level }) => level !== "warning");
  if (!failed) print(`  ok       ${summary}`);
  return failed ? 1 : 0;
}

function describe({ code, key, detail }: Finding): string {
  const problem = code.replace("TRANSLATION_", "").toLowerCase();
  const own = code === "TRANSLATION_STATUS" ? undefined : words[problem];
  const text = own === undefined ? (detail ?? code) : own + (detail ? ` (${detail})` : "");
  return key === undefined ? text : `${key}: ${text}`;
}

function checkFile(file: string, lesson: string | undefined): Checked {
  const value = readTranslationBytes(readBytes(file));
  const pack = lesson === undefined ? undefined : loadPack(readBytes(lesson));
  if (isTable(value)) return checkTable(value);
  return checkTranslation(value, pack);
}

/** Whether the file has what a table of interface texts needs to be compared with the English one. */
function isTable(value: unknown): value is InterfaceLocale {
  const table = (value ?? {}) as Record<string, unknown>;
  return (
    table.format !== LESSON_TRANSLATION_FORMAT &&
    typeof table.language === "string" &&
    typeof table.strings === "object" &&
    table.strings !== null &&
    (table.keptInSource === undefined || Array.isArray(table.keptInSource))
  );
}

function checkTable(table: InterfaceLocale): Checked {
  const { language, namespace, status } = table;
  const source = [labEnglishTexts, studioEnglishTexts].find(one => one.namespace === namespace);
  if (!source) {
    const detail = "the namespace must be lab or studio";
    return { findings: [{ code: "namespace", detail }], summary: "" };
  }
  const { translated, total } = tableState(table, source);
  return {
    findings: validateInterfaceLocale(table, source).map(({ problem, ...place }) => ({
      code: problem,
      ...place,
    })),
    summary: `${namespace} texts in ${language}: ${translated} of ${total}, ${status}`,
  };
}

function checkTranslation(value: unknown, pack: LessonPack | undefined): Checked {
  const findings: Finding[] = checkLessonTranslation(value, pack);
  if (findings.some(({ level }) => level === "error")) return { findings, summary: "" };
  const { pack: lesson, locale, strings, status } = value as LessonTranslation;
  const count = Object.keys(strings).length;
  const compared = pack ? "" : "; name the lesson's pack too, to compare the texts with it";
  return {
    findings,
    summary: `${lesson.id} ${lesson.version} in ${locale}: ${count} texts, ${status}${compared}`,
  };
}

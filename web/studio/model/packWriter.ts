import type { FileRole } from "../../../core/src/documents/manifest.ts";
import {
  jsonFileBytes,
  type PackFile,
  writePackSteps,
} from "../../../core/src/packs/archiveWriter.ts";
import { encodeUtf8 } from "../../../core/src/protocol/bytes.ts";
import { finish, type Steps } from "../../../core/src/protocol/steps.ts";
import { writtenText } from "./bilingual.ts";
import type { CompiledLesson } from "./compiler.ts";
import { licenseTable, type StudioDraft } from "./draft.ts";

/** Where the licence stands in every pack that the Studio writes. */
export const licensePath = "licenses/LICENSE.txt";

export const documentPath = (name: string): string => `${name}/${name}.json`;

/** The bytes of the lesson's pack. The same lesson and files always give the same bytes. */
export const writeLesson = (...lesson: Parameters<typeof writeLessonSteps>): Uint8Array =>
  finish(writeLessonSteps(...lesson));

/** The same with a pause after each file. */
export function* writeLessonSteps(
  compiled: CompiledLesson,
  kept: ReadonlyMap<string, PackFile> = new Map(),
): Steps<Uint8Array> {
  const files = lessonFiles(compiled, kept);
  yield;
  return yield* writePackSteps(compiled.manifest, files);
}

/** Every file but the manifest, in the order in which the manifest lists them. */
export function lessonFiles(
  compiled: CompiledLesson,
  kept: ReadonlyMap<string, PackFile>,
): Map<string, PackFile> {
  const files = new Map<string, PackFile>();
  const add = (role: FileRole & keyof CompiledLesson) => {
    if (compiled[role])
      files.set(documentPath(role), { role, bytes: jsonFileBytes(compiled[role]) });
  };
  for (const name of [
    "scene",
    "experiment",
    "circuit",
    "mechanism",
    "logic",
    "design",
    "lesson",
  ] as const) {
    add(name);
  }
  for (const [locale, texts] of compiled.locales) {
    const bytes = jsonFileBytes({ locale, strings: Object.fromEntries(texts) });
    files.set(`locales/${locale}.json`, { role: "locale", bytes });
  }
  files.set(licensePath, { role: "license", bytes: encodeUtf8(compiled.license) });
  for (const path of [...kept.keys()].sort()) files.set(path, kept.get(path)!);
  return files;
}

/** Whether files of that role only serve the scene. */
export const isSeen = (role: FileRole): boolean => ["model", "texture", "image"].includes(role);

/** The licence file of a lesson whose author wrote none. */
export function licenseFileText({ info, langs }: StudioDraft): string {
  const license = licenseTable.get(info.license);
  const names = info.authors.map(({ name }) => name.trim()).filter(name => name !== "");
  const title = (langs[0] && writtenText(info.title, langs[0])) || "Lesson";
  return [
    `${title} - a VORNALIS lesson`,
    `Authors: ${names.join(", ")}`,
    `License: ${info.license}${license ? ` (${license.name})` : ""}`,
    ...(license ? [license.url] : []),
    "",
  ].join("\n");
}

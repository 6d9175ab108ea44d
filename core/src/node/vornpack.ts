import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import type { LessonCatalogEntry } from "../packs/catalog.ts";
import "./index.ts";
import type { PackProblem } from "../lesson/pack.ts";
import { archiveLimits } from "../packs/archive.ts";
import { checkPack, type PackCheckReport } from "../packs/check.ts";
import type { EngineRegistry } from "../protocol/registry.ts";
import { SchemaViolation } from "../protocol/schema.ts";
import { createEngineRegistry } from "../run/engines.ts";
import { fileFault, readBytes } from "./files.ts";
import { type BuiltLesson, buildLesson, listLessons } from "./library.ts";
import { findLooseUnits } from "./looseUnits.ts";
import { print, printFault } from "./print.ts";
import { replayCases } from "./replay.ts";

const usage = `usage:
  vornpack check FILE...    check lesson packs, or lessons by the folders of their sources
  vornpack build [FOLDER]   build the library's packs and their catalogue (into public/packs)
  vornpack translation check FILE [LESSON.vornpack]
                            check a lesson's translation or a table of interface texts`;

const root = fileURLToPath(new URL("../../../", import.meta.url));

/** Runs one command and returns its exit code, 0 only when nothing was refused. */
export function runVornpack([command, ...args]: string[]): number {
  const option = args.find(arg => arg.startsWith("-"));
  if (option !== undefined) return misuse(`there is no option '${option}'`);
  if (command === "check") {
    if (args.length === 0) return misuse("name the lesson to check");
    // `map` before `every`, so that the files after a bad one are reported too
    return args.map(checkFile).every(Boolean) ? 0 : 1;
  }
  if (command === "build") {
    const [output = join(root, "public/packs"), ...others] = args;
    if (others.length > 0) return misuse("the packs are built into one folder");
    try {
      return buildLibrary(join(root, "lessons"), output);
    } catch (error) {
      printFault(error);
      return 1;
    }
  }
  return misuse(!command || command.startsWith("-") ? "" : `there is no command '${command}'`);
}

/** Says what is wrong with the arguments, and what they may be. */
export function misuse(fault: string): number {
  console.error(fault === "" ? usage : `${fault}\n${usage}`);
  return 2;
}

function checkFile(path: string): boolean {
  print(path);
  const registry = createEngineRegistry();
  if (existsSync(join(path, "pack.json"))) {
    const folder = resolve(path);
    const direction = dirname(folder);
    if (!existsSync(join(direction, "direction.json"))) {
      print(
        "  failed  a lesson's folder must lie in that of its direction, such as lessons/thermal",
      );
      return false;
    }
    const build = () =>
      buildLesson(dirname(direction), basename(direction), basename(folder), registry);
    const lesson = reportLesson(build);
    if (!lesson) return false;
    const sound = reportPack(lesson.report, registry);
    return reportTexts(lesson.report) && sound;
  }
  const unreadable = whyUnreadable(path);
  if (unreadable !== undefined) {
    print(`  failed  ${unreadable}`);
    return false;
  }
  return reportPack(checkPack(readFileSync(path), registry), registry);
}

/** Prints the report and, for a sound pack, whether its expected cases come out. */
function reportPack(report: PackCheckReport, registry: EngineRegistry): boolean {
  printReport(report);
  if (!report.pack) return false;
  const failures = replayCases(report.pack, registry);
  const count = report.pack.experiment.expected.length;
  printStage("cases", failures.length === 0, `${count} expected cases reproduced`);
  for (const failure of failures) print(`          ${failure}`);
  return failures.length === 0;
}

/** Prints where a text of the library may break between a number and its unit. */
function reportTexts({ pack }: PackCheckReport): boolean {
  const loose = pack ? findLooseUnits(pack) : [];
  if (loose.length > 0) printStage("texts", false, "");
  for (const place of loose) print(`          needs a no-break space (\\u00a0): ${place}`);
  return loose.length === 0;
}

/** Returns the lesson when it passed its check. Otherwise prints what is wrong with it. */
function reportLesson(build: () => BuiltLesson): BuiltLesson | undefined {
  try {
    const lesson = build();
    if (lesson.report.ok) return lesson;
    printReport(lesson.report);
  } catch (error) {
    printFault(error);
    if (error instanceof SchemaViolation) {
      for (const { message, pointer } of error.others) {
        print(`          ${message} (at ${error.location}#${pointer})`);
      }
    }
  }
  return undefined;
}

/** Returns why the path can't be a pack, or undefined. */
function whyUnreadable(path: string): string | undefined {
  try {
    const file = statSync(path);
    if (file.isDirectory()) {
      readdirSync(path); // a folder that can't be read may well hold a lesson
      return "this is a folder without a pack.json, not a lesson";
    }
    if (!file.isFile()) return "this is not a plain file";
    if (file.size === 0) return "the file is empty";
    if (file.size > archiveLimits.archiveBytes) {
      return `the file is too large for a lesson pack (${file.size} bytes)`;
    }
    const start = readFileSync(path).subarray(0, 2).toString("latin1");
    return start === "PK" ? undefined : "this is not a lesson pack (not a ZIP archive)";
  } catch (error) {
    return fileFault(error) ?? String(error);
  }
}

function printReport({ checks, problems, error }: PackCheckReport): void {
  for (const { id, ok, detail } of checks) {
    printStage(id, ok, detail);
  }
  const all: PackProblem[] = problems.length > 0 || !error ? problems : [error];
  for (const { code, message, where } of all) {
    print(`          ${code}: ${message}${where === "" ? "" : ` (at ${where})`}`);
  }
}

function printStage(name: string, ok: boolean, detail: string): void {
  print(`  ${ok ? "ok    " : "failed"}  ${name.padEnd(9)}  ${ok ? detail : ""}`.trimEnd());
}

/**
 * Writes the packs and the catalogue of all lessons that pass their check. Returns the exit code.
 */
export function buildLibrary(lessons: string, output: string): number {
  const registry = createEngineRegistry();
  const catalog: LessonCatalogEntry[] = [];
  let faults = 0;
  makeFolder(output);
  // lessons may have gone since the last build
  for (const file of lastBuilt(output)) rmSync(join(output, file));
  for (const { group, name } of listLessons(lessons)) {
    print(`${group}/${name}`);
    const lesson = reportLesson(() => buildLesson(lessons, group, name, registry));
    // pages find a lesson by either of these
    const twin = catalog.find(
      ({ id, version, ...other }) =>
        other.name === name || (id === lesson?.entry.id && version === lesson.entry.version),
    );
    if (lesson && !twin) {
      writeFileSync(join(output, lesson.entry.file), lesson.bytes);
      catalog.push(lesson.entry);
    } else {
      faults++;
      if (twin) print(`  failed  ${twin.group}/${twin.name} has the same name or identity`);
    }
  }
  writeFileSync(join(output, "catalog.json"), `${JSON.stringify(catalog, null, 2)}\n`);
  print(`${catalog.length} lessons built, ${faults} refused`);
  return faults === 0 ? 0 : 1;
}

/** Node's own way to make several folders never ends where none can be made, such as in /proc. */
function makeFolder(path: string): void {
  if (existsSync(path)) return;
  makeFolder(dirname(resolve(path)));
  mkdirSync(path);
}

/** The packs in a folder that its catalogue names. Any others may be somebody's own. */
function lastBuilt(folder: string): string[] {
  const path = join(folder, "catalog.json");
  // searched as text, since an interrupted build may leave half a catalogue
  const catalog = existsSync(path) ? readBytes(path).toString() : "";
  return readdirSync(folder).filter(
    file => file.endsWith(".vornpack") && catalog.includes(`"${file}"`),
  );
}

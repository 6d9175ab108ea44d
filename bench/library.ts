import { fileURLToPath } from "node:url";
import "../core/src/node/index.ts";
import { type BuiltLesson, buildLesson, listLessons } from "../core/src/node/library.ts";
import { createEngineRegistry } from "../core/src/run/engines.ts";

const library = fileURLToPath(new URL("../lessons", import.meta.url));

export const registry = createEngineRegistry();

/** The sound lessons of the library, as learners get them. */
export function libraryLessons(): BuiltLesson[] {
  return listLessons(library)
    .map(({ group, name }) => buildLesson(library, group, name, registry))
    .filter(({ report }) => report.ok);
}

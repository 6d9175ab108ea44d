import { fileURLToPath } from "node:url";
import type { DesignKind, DesignOf } from "../designs/kinds.ts";
import type { LessonPack } from "../lesson/pack.ts";
import { buildLesson, listLessons } from "../node/library.ts";
import { loadPack } from "../packs/loadPack.ts";
import { designWithDefaults, initialDesign, mergeDesign } from "../run/designRuns.ts";
import { createEngineRegistry } from "../run/engines.ts";

const library = fileURLToPath(new URL("../../../lessons", import.meta.url));

export interface LibraryDesign<Kind extends DesignKind> {
  /** The lesson's name and which of its designs it is. */
  name: string;
  pack: LessonPack;
  design: DesignOf[Kind];
}

/**
 * What learners see and build in the library's lessons about a kind of design: each lesson's own design,
 * the one that they start from and the solutions.
 */
export function libraryDesigns<Kind extends DesignKind>(
  kind: Kind,
  direction: string,
): LibraryDesign<Kind>[] {
  const registry = createEngineRegistry();
  return listLessons(library)
    .filter(({ group }) => group === direction)
    .flatMap(({ group, name }) => {
      const pack = loadPack(buildLesson(library, group, name, registry).bytes);
      const start = initialDesign(pack);
      const solutions = (pack.lesson?.designEditor?.challenges ?? []).map(
        ({ id, solution }) => [id, mergeDesign(start, solution)] as const,
      );
      return [["shown", designWithDefaults(pack)] as const, ["start", start] as const, ...solutions]
        .filter(([, design]) => design.kind === kind)
        .map(([which, design]) => ({
          ...{ name: `${name}, ${which}`, pack },
          design: design as DesignOf[Kind],
        }));
    });
}

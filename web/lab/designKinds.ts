import type { StructureReport } from "../../core/src/engines/structures/analysis.ts";
import type { StructureDesign } from "../../core/src/engines/structures/document.ts";
import type { DesignDocument } from "../../core/src/packs/documents/design.ts";
import { type LessonPack, packText } from "../../core/src/packs/pack.ts";
import { plainMessage, type VornError } from "../../core/src/protocol/error.ts";
import type { DesignReport } from "../../core/src/protocol/messages.ts";
import {
  controlScene,
  fluidScene,
  opticsScene,
  pcbScene,
  programEngineError,
  programPanelScene,
  robotScene,
  type StageScene,
  structureEngineError,
  thermalEngineError,
  thermalScene,
  trussScene,
} from "../tools/index.ts";

/** How the stage shows the lesson's own design of one kind. */
export interface DesignKindScenes {
  /** Draws the design, with the state of its run where `shows` asks for one. */
  scene(design: DesignDocument, low: boolean, state?: DesignReport | null): StageScene;
  /** Whether the picture has the run's state: always, or only what has come of it in the end. */
  shows?: "state" | "outcome";
}

export const designKindScenes: ReadonlyMap<string, DesignKindScenes> = new Map<
  string,
  DesignKindScenes
>([
  ["pcb", { scene: pcbScene }],
  [
    "structure",
    {
      scene: (design: StructureDesign, low: boolean, state?: StructureReport | null) =>
        trussScene(design, low, state ? { state } : null),
      shows: "outcome",
    },
  ],
  ["program", { scene: programPanelScene }],
  ["robot", { scene: robotScene }],
  ["thermal", { scene: thermalScene, shows: "state" }],
  ["optics", { scene: opticsScene, shows: "state" }],
  ["fluid", { scene: fluidScene, shows: "state" }],
  ["control", { scene: controlScene, shows: "state" }],
]);

const signalLists = ["inputs", "outputs", "variables", "monitors"];

/** What an engine's refusal means for the lesson's own design, if its kind has words for it. */
export function designRefusal(pack: LessonPack, error: VornError, lang: string): string | null {
  const { code } = error;
  const message = plainMessage(error);
  const upper = (id: string) => id.toUpperCase();
  switch (pack.design?.kind) {
    case "structure":
      return structureEngineError(code, message, lang, namer(pack, lang, ["nodes"], upper));
    case "thermal":
      return thermalEngineError(code, message, lang, namer(pack, lang, ["bodies"], upper));
    case "program":
    case "robot": {
      const nameOf = namer(pack, lang, signalLists, id => id);
      return programEngineError(code, message.replace(/^program: /, ""), lang, nameOf);
    }
    default:
      return null;
  }
}

/** Names a thing from these lists of the design as the lesson does, else by its id. */
function namer(
  pack: LessonPack,
  lang: string,
  lists: readonly string[],
  fromId: (id: string) => string,
): (id: string) => string {
  const { design } = pack;
  const owner = design && "program" in design ? (design.program as object) : design;
  const things = Object.entries(owner ?? {}).flatMap(([member, list]) =>
    lists.includes(member) ? (list as { id: string; nameKey?: string }[]) : [],
  );
  return id => {
    const nameKey = things.find(thing => thing.id === id)?.nameKey;
    return nameKey === undefined ? fromId(id) : packText(pack, nameKey, lang);
  };
}

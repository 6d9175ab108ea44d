import { render } from "lit-html";
import type { LessonPack } from "../core/src/lesson/pack.ts";
import { resolveDesignParams } from "../core/src/run/resolve.ts";
import { CircuitBuilderHost } from "../web/tools/builders/circuit/circuitBuilderHost.ts";
import { LogicEditor } from "../web/tools/builders/logic/logicEditor.ts";
import { MechanismEditor } from "../web/tools/builders/mechanism/mechanismEditor.ts";
import { DesignModel, editorOptions } from "../web/tools/design/designModel.ts";
import type { DesignPanelHost } from "../web/tools/design/panel.ts";
import type { EditorContext } from "../web/tools/editing/lessonEditor.ts";
import { EditorPlaces } from "../web/tools/editing/places.ts";
import { editTools, toolChoice, viewTools } from "../web/tools/editing/toolbar.ts";
import {
  createEngineRegistry,
  designKindNames,
  designKindScenes,
  fetchDesignKind,
  loadPack,
} from "../web/tools/lessonCode.ts";

// The page of the test that has two editors of every kind: `window.idsOf` mounts two for a lesson and
// returns the ids that the page then has, once with nothing selected and once for each thing.

await Promise.all(designKindNames.map(fetchDesignKind));
const registry = createEngineRegistry();
const host = {
  lang: () => "en",
  view: () => undefined,
  status: () => {},
  edited: () => {},
  saveSoon: () => {},
};
const names = ["editorBar", "editor", "gl", "bChallenges", "bSelectedCard", "bSelected"];

/** The elements that a page provides for one editor. */
function makePlaces(prefix: string): EditorPlaces {
  const places = new EditorPlaces(prefix);
  for (const name of [...names, "bMech", "bResults"]) {
    const element = document.createElement("div");
    element.id = places.id(name);
    document.body.append(element);
  }
  const examples = document.createElement("select");
  examples.id = places.id("bExamples");
  document.body.append(examples);
  return places;
}

interface Mounted {
  things: { kind: string; id: string }[];
  select(thing: { kind: string; id: string }): void;
  unmount(): void;
}

function mountBuilder(pack: LessonPack, places: EditorPlaces): Mounted {
  const { manifest, experiment } = pack;
  const { requiredEngines } = manifest.compat;
  const engine = requiredEngines.find(({ id }) => id === experiment.determinism.engine)!;
  const { features } = registry.create(engine, { validateTraffic: false }).descriptor;
  const context: EditorContext = { pack, registry, features, host };
  const { lesson } = pack;
  const editor = lesson?.builder
    ? new CircuitBuilderHost(context, places)
    : lesson?.logicBuilder
      ? new LogicEditor(context, places)
      : new MechanismEditor(context, places);
  editor.mount();
  const { parts } = editor.model.design;
  return {
    things: parts.map(({ id }) => ({ kind: "part", id })),
    select: ({ id }) => {
      editor.model.select({ kind: "part", id });
      editor.translate();
    },
    unmount: () => editor.unmount(),
  };
}

async function mountKind(pack: LessonPack, places: EditorPlaces): Promise<Mounted> {
  const kind = designKindScenes.get(pack.design?.kind ?? "");
  if (!pack.design || !kind?.panel) throw new Error("the lesson has no design to edit");
  const values = pack.experiment.parameters.map(one => [one.id, one.default] as const);
  const design = resolveDesignParams(pack.design, Object.fromEntries(values));
  const model = new DesignModel(editorOptions(pack), design);
  const ui: DesignPanelHost = { model, pack, lang: "en", say: () => {}, translate: () => {} };
  const panel = (await kind.panel()).makePanel(ui);
  panel.mount(places.element("editor"), places.prefix);
  const draw = () => {
    const tools = [
      toolChoice(panel.tools()),
      editTools({ model, lang: "en", id: places.id, undo: () => {}, redo: () => {} }),
      viewTools(panel.editor!, "en", places.id),
    ];
    render(tools, places.element("editorBar"));
    render(panel.selected(), places.element("bSelected"));
  };
  draw();
  const stops = panel.editor!.keyboard.stops();
  return {
    things: stops.map(({ target }) => ({ kind: target.kind ?? "", id: target.id ?? "" })),
    select: thing => {
      panel.ed.select(thing);
      draw();
    },
    unmount: () => panel.unmount(),
  };
}

const idsNow = () => [...document.querySelectorAll("[id]")].map(({ id }) => id);

async function idsOf(file: string): Promise<string[][]> {
  document.body.replaceChildren();
  const bytes = new Uint8Array(await (await fetch(`/packs/${file}`)).arrayBuffer());
  const pack = loadPack(bytes);
  const mount = pack.lesson?.designEditor ? mountKind : mountBuilder;
  const editors = [await mount(pack, makePlaces("one_")), await mount(pack, makePlaces("two_"))];
  const found = [idsNow()];
  for (const thing of editors[0]!.things) {
    for (const editor of editors) editor.select(thing);
    found.push(idsNow());
  }
  for (const editor of editors) editor.unmount();
  return found;
}

Object.assign(window, { idsOf });

import { sameValue } from "../../../../core/src/engines/editRules.ts";
import type {
  PcbDesign,
  PcbFootprint,
  PcbPad,
} from "../../../../core/src/engines/pcb-design/document.ts";
import type { PcbEditorOptions } from "../../../../core/src/engines/pcb-design/editing.ts";
import { pcbValueLabel } from "../../../tools/design/pcb/texts.ts";
import { box, mainView, surface, topView } from "../../../tools/stage/scenes.ts";
import { bilingual } from "../bilingual.ts";
import {
  type AutomaticName,
  type DesignProfile,
  findById,
  givenName,
  idName,
  knownIds,
  roomScene,
  targetsOf,
  uniqueNumbers,
} from "./profile.ts";

type PadPlace = readonly [id: string, x: number, y: number, shape: PcbPad["shape"]];

/** Pads of one size; those with a drill go through the board. */
const pads = (places: readonly PadPlace[], w: number, h: number, drill?: number): PcbPad[] =>
  places.map(([id, x, y, shape]) => ({
    id,
    x,
    y,
    shape,
    w,
    h,
    ...(drill === undefined ? {} : { drill }),
  }));
const chipPads = (first: string, second: string) =>
  pads(
    [
      [first, -1, 0, "rect"],
      [second, 1, 0, "rect"],
    ],
    1,
    1.25,
  );
const body = (w: number, h: number, height: number, look: string) => ({ w, h, height, look });

interface LibraryPart {
  /** Begins the names of such parts on the board. */
  readonly prefix: string;
  readonly footprint: PcbFootprint;
}

const part = (
  id: string,
  prefix: string,
  pads: PcbPad[],
  body: PcbFootprint["body"],
): [string, LibraryPart] => [id, { prefix, footprint: { id, pads, body } }];

/** The parts that authors can place, in millimetres. The Studio text `fp_<id>` names them. */
export const footprintLibrary: ReadonlyMap<string, LibraryPart> = new Map([
  part(
    "hdr2",
    "J",
    pads(
      [
        ["1", 0, -1.27, "rect"],
        ["2", 0, 1.27, "round"],
      ],
      1.7,
      1.7,
      1,
    ),
    body(2.54, 5.08, 8.5, "connector"),
  ),
  part(
    "hdr3",
    "J",
    pads(
      [
        ["1", 0, -2.54, "rect"],
        ["2", 0, 0, "round"],
        ["3", 0, 2.54, "round"],
      ],
      1.7,
      1.7,
      1,
    ),
    body(2.54, 7.62, 8.5, "connector"),
  ),
  part(
    "raxial",
    "R",
    pads(
      [
        ["1", -5.08, 0, "round"],
        ["2", 5.08, 0, "round"],
      ],
      1.6,
      1.6,
      0.8,
    ),
    body(6.5, 2.5, 2.5, "resistor"),
  ),
  part("r0805", "R", chipPads("1", "2"), body(2, 1.25, 0.5, "resistor")),
  part("c0805", "C", chipPads("1", "2"), body(2, 1.25, 0.9, "capacitor")),
  part(
    "led5",
    "D",
    pads(
      [
        ["a", -1.27, 0, "round"],
        ["k", 1.27, 0, "rect"],
      ],
      1.6,
      1.6,
      0.8,
    ),
    body(5, 5, 8.6, "led"),
  ),
  part("led0805", "D", chipPads("a", "k"), body(2, 1.25, 0.8, "led")),
  part(
    "btn6",
    "S",
    pads(
      [
        ["1", -3.25, -2.25, "round"],
        ["2", 3.25, -2.25, "round"],
        ["3", -3.25, 2.25, "round"],
        ["4", 3.25, 2.25, "round"],
      ],
      1.8,
      1.8,
      1,
    ),
    body(6, 6, 5, "button"),
  ),
]);

const boardWords = {
  width: bilingual("width", "ширина"),
  height: bilingual("height", "высота"),
};
const ruleWords = {
  minTraceWidth: bilingual("narrowest trace", "самая узкая дорожка"),
  minClearance: bilingual("smallest gap", "наименьший зазор"),
  edgeClearance: bilingual("gap to the edge", "зазор до края"),
};
const positionWords = { x: bilingual("x", "x"), y: bilingual("y", "y") };
const traceWords = { width: bilingual("width", "ширина") };

const usualVia = { drill: 0.4, diameter: 0.8 };
const usualWidths = [0.15, 0.25, 0.4, 0.8];

export const pcbProfile: DesignProfile<PcbDesign, PcbEditorOptions> = {
  domain: "electricity",
  determinism: { fixedTimestep: 0.01, integrator: "static" },
  template: () => ({
    schemaVersion: "0.1",
    kind: "pcb",
    board: { width: 30, height: 20 },
    rules: {
      layers: ["top", "bottom"],
      minTraceWidth: 0.25,
      minClearance: 0.3,
      edgeClearance: 0.5,
      minViaDrill: 0.3,
      minAnnularRing: 0.15,
    },
    footprints: ["hdr2", "r0805", "led5"].map(id =>
      structuredClone(footprintLibrary.get(id)!.footprint),
    ),
    components: [
      { id: "j1", footprint: "hdr2", x: 4, y: 10, rotation: 0, label: "J1" },
      { id: "r1", footprint: "r0805", x: 15, y: 6, rotation: 0, label: "R1" },
      { id: "d1", footprint: "led5", x: 25, y: 10, rotation: 0, label: "D1" },
    ],
    nets: [
      { id: "vcc", nameKey: "net.vcc", pads: ["j1.1", "r1.1"] },
      { id: "led", nameKey: "net.led", pads: ["r1.2", "d1.a"] },
      { id: "gnd", nameKey: "net.gnd", pads: ["d1.k", "j1.2"] },
    ],
    traces: [],
    vias: [],
  }),
  names: {
    "net.vcc": bilingual("Supply", "Питание"),
    "net.led": bilingual("Resistor to LED", "Резистор - светодиод"),
    "net.gnd": bilingual("Ground", "Земля"),
  },
  measures: ["drc_errors", "unrouted_nets"],
  settings: {
    operations: ["route", "delete"],
    traceWidths: [0.4],
    layers: [],
    via: usualVia,
    locked: [],
  },

  places: { board: "board", rules: "rules", component: "components/*", trace: "traces/*" },
  targets: ({ components, traces, nets }, names) => [
    ...targetsOf("board", "", bilingual("Board", "Плата"), boardWords),
    ...targetsOf("rules", "", bilingual("Rule", "Правило"), ruleWords),
    ...components.flatMap(({ id, label }) =>
      targetsOf("component", id, label ? bilingual(label, label) : idName(id), positionWords),
    ),
    ...traces.flatMap(({ id, net }) => {
      const netName = (language: "en" | "ru") =>
        net === undefined ? "" : ` (${givenName(names, findById(nets, net), language) || net})`;
      const name = bilingual(`Trace ${id}${netName("en")}`, `Дорожка ${id}${netName("ru")}`);
      return targetsOf("trace", id, name, traceWords);
    }),
  ],
  valueLabel: ({ nets }, key, names, language) =>
    pcbValueLabel(
      key,
      language,
      id => givenName(names, findById(nets, id), language) || id.toUpperCase(),
    ),
  nameKeys: ({ nets, components }) =>
    [...nets, ...components].map(({ nameKey }): AutomaticName => [nameKey, null]),
  scene: () =>
    roomScene(surface("bench", [0.86, 0.87, 0.9], 0, 1), [0, -0.02, 0], box(0.3, 0.02, 0.3), [
      mainView([0, 0.07, 0.07], [0, 0, 0]),
      topView([0, 0], 0.08),
    ]),
  features: () => ["drc", "connectivity"],

  options(settings, { rules, components }) {
    const { operations, traceWidths = [], via = usualVia, locked = [] } = settings;
    const layers = rules.layers.filter(layer => settings.layers?.includes(layer));
    const someLayers = layers.length > 0 && layers.length < rules.layers.length;
    return {
      traceWidths: uniqueNumbers(traceWidths, 4),
      ...(someLayers ? { layers } : {}),
      ...(operations.includes("via") ? { via: { ...via } } : {}),
      ...knownIds("locked", locked, components),
    };
  },
  // learners move and turn the parts that the lesson's board has
  shared(one, { components, nets }) {
    const parts = components.map(part => {
      const { x, y, rotation } = findById(one.components, part.id) ?? part;
      return { ...part, x, y, rotation };
    });
    const traces = one.traces.map(({ net, ...trace }) => ({
      ...trace,
      ...(findById(nets, net ?? "") ? { net } : {}),
    }));
    const next = { ...one, components: parts, traces };
    return sameValue(next, one) ? one : next;
  },
  optionKeys: ["traceWidths", "layers", "via", "locked"],
  readOptions: ({ traceWidths, layers = [], via = usualVia, locked = [] }) =>
    structuredClone({ traceWidths, layers, via, locked }),
  shortOptions({ layers, ...options }, { rules }) {
    return sameValue(layers, rules.layers) ? options : { layers, ...options };
  },
  authorOptions: ({ traces, rules }) => ({
    traceWidths: uniqueNumbers(
      [...usualWidths, ...traces.map(({ width }) => width)],
      Number.POSITIVE_INFINITY,
    ).sort((a, b) => a - b),
    layers: [...rules.layers],
    via: { ...usualVia, drill: Math.max(usualVia.drill, rules.minViaDrill) },
  }),
};

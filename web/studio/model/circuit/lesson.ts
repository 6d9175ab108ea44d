import type { ExperimentDeterminism } from "../../../../core/src/documents/experiment.ts";
import type {
  CircuitPaletteItem,
  CircuitPartType,
} from "../../../../core/src/lesson/builderTasks.ts";
import { entryOf } from "../../../../core/src/protocol/entries.ts";
import { numberIn } from "../../../tools/builders/partNumbers.ts";
import { bilingual, inBoth, type LabelPair } from "../bilingual.ts";
import {
  type DraftPaletteEntry,
  type ElectricalExperiment,
  type ElectricalMeasure,
  emptyCircuitDesign,
  type StudioDraft,
} from "../draft.ts";
import { formatValue } from "../values.ts";

export const circuitDeterminism: ExperimentDeterminism = {
  engine: "vornalis.electrical-dc",
  fixedTimestep: 0.001,
  integrator: "static",
  solverIterations: 1,
  seed: 0,
  precision: "float64",
};

interface PartSpec {
  readonly unit: "V" | "ohm" | "1";
  /** In text keys. */
  readonly word: string;
  readonly letter: string;
  /** The part's value in the engine's document. */
  readonly member: "voltage" | "resistance" | "closed";
  readonly valueOf: LabelPair;
}

/** The names and units of each type of part, in the order in which the Studio offers them. */
export const circuitPartSpecs: Readonly<Record<CircuitPartType, PartSpec>> = {
  "voltage-source": {
    unit: "V",
    word: "battery",
    letter: "B",
    member: "voltage",
    valueOf: bilingual("Voltage of", "Напряжение"),
  },
  resistor: {
    unit: "ohm",
    word: "resistor",
    letter: "R",
    member: "resistance",
    valueOf: bilingual("Resistance of", "Сопротивление"),
  },
  switch: {
    unit: "1",
    word: "switch",
    letter: "S",
    member: "closed",
    valueOf: bilingual("Switch", "Выключатель"),
  },
};

export const circuitQuantityUnits = { current: "A", voltage: "V", power: "W" } as const;

export const switchPositions = [
  bilingual("open", "разомкнут"),
  bilingual("closed", "замкнут"),
] as const;

/**
 * The name that a part has on the board: B1, R2. Without a type it is guessed from the id; wires keep
 * theirs, as their names differ between languages.
 */
export function circuitPartName(id: string, type?: CircuitPartType): string {
  if (type === undefined && /^w\d+$/.test(id)) return id;
  const guessed = id.startsWith("bat")
    ? "voltage-source"
    : id.startsWith("s")
      ? "switch"
      : "resistor";
  return circuitPartSpecs[type ?? guessed].letter + numberIn(id);
}

export const circuitParamId = (part: string): string => `p_${part}`;
export const circuitMeasureId = ({ part, quantity }: Omit<ElectricalMeasure, "label">): string =>
  `m_${part}_${quantity}`;

export function newElectricalExperiment(): ElectricalExperiment {
  return {
    title: {},
    objective: {},
    reference: {},
    design: emptyCircuitDesign(),
    params: [],
    measures: [],
    cases: [],
    tolerance: { rel: 0.000001, abs: 1e-9 },
  };
}

export const partOf = ({ design }: ElectricalExperiment, id: string) =>
  design.parts.find(part => part.id === id);

/** The number that the part has in the reference circuit; a closed switch counts as 1. */
export function circuitParamValue(experiment: ElectricalExperiment, part: string): number {
  const { type, value, closed } = partOf(experiment, part) ?? {};
  if (type === "switch") return closed ? 1 : 0;
  return value ?? Number.NaN;
}

export function circuitParamAutoLabel(experiment: ElectricalExperiment, id: string): LabelPair {
  const type = partOf(experiment, id)?.type ?? "resistor";
  return inBoth(
    language => `${circuitPartSpecs[type].valueOf[language]} ${circuitPartName(id, type)}`,
  );
}

export function circuitMeasureLabel(
  experiment: ElectricalExperiment,
  { part, quantity }: Omit<ElectricalMeasure, "label">,
): LabelPair {
  const type = partOf(experiment, part)?.type;
  const name = circuitPartName(part, type);
  switch (quantity) {
    case "current":
      return type === "voltage-source"
        ? bilingual(`Current of battery ${name}`, `Ток батареи ${name}`)
        : bilingual(`Current through ${name}`, `Ток через ${name}`);
    case "voltage":
      return bilingual(`Voltage across ${name}`, `Напряжение на ${name}`);
    case "power":
      return bilingual(`Power of ${name}`, `Мощность ${name}`);
  }
}

/** "B1 = 9 V, S1 closed" */
export function circuitCaseTitle(
  experiment: ElectricalExperiment,
  values: Readonly<Record<string, number>>,
): LabelPair {
  const items = experiment.params.map(({ part }) => {
    const type = partOf(experiment, part)?.type;
    const name = circuitPartName(part, type);
    const value = entryOf(values, circuitParamId(part)) ?? circuitParamValue(experiment, part);
    const position = switchPositions[value > 0.5 ? 1 : 0];
    const unit = type ? circuitPartSpecs[type].unit : "1";
    return inBoth(language =>
      type === "switch"
        ? `${name} ${position[language]}`
        : `${name} = ${formatValue(value, unit, language)}`,
    );
  });
  return items.length === 0
    ? bilingual("Default values", "Исходные значения")
    : inBoth(language => items.map(item => item[language]).join(", "));
}

export const builderOn = ({ palette }: Pick<StudioDraft, "palette">): boolean =>
  palette.some(({ enabled }) => enabled);

/** The learner's palette entry without its names; `optionKey` gives the key of an option's label. */
export function paletteItem(
  entry: DraftPaletteEntry,
  optionKey: (index: number) => string = index => `${entry.type}.${index}`,
): Omit<CircuitPaletteItem, "labelKey" | "hintKey"> {
  const { type, count, mode, options, min, max, step, def, closedByDefault } = entry;
  if (type === "switch") return { type, max: count, closedByDefault };
  const value =
    mode === "options"
      ? {
          default: def,
          options: options.map(({ value }, index) => ({ labelKey: optionKey(index), value })),
        }
      : { default: def, min, max, step };
  return { type, max: count, value };
}

/** The board on which the learner builds, for trying designs out in the Studio. */
export function circuitBuilderSpec({ board, palette }: StudioDraft) {
  const { width, height, maxWires } = board;
  const offered = palette.filter(({ enabled }) => enabled);
  return {
    board: { width, height },
    palette: offered.map(entry => paletteItem(entry)),
    maxWires,
  };
}

/** The board on which the author draws the experiment's circuit: every part that the engine has. */
export function experimentBoardSpec({ board }: StudioDraft, engineFeatures: readonly string[]) {
  const palette: CircuitPaletteItem[] = [
    { type: "voltage-source", max: 12, value: { default: 9, min: -1000, max: 1000 } },
    { type: "resistor", max: 12, value: { default: 1000, min: 0.001, max: 1e9 } },
    { type: "switch", max: 12, closedByDefault: true },
  ];
  return {
    board: { width: board.width, height: board.height },
    palette: palette.filter(({ type }) => engineFeatures.includes(type)),
    maxWires: 60,
  };
}

import type { CircuitDesign, CircuitPart } from "../../../../core/src/lesson/builderTasks.ts";
import { newElectricalExperiment } from "../circuit/lesson.ts";
import type { ElectricalMeasure, ElectricalParam, StudioDraft } from "../draft.ts";
import { newDraft } from "../kinds.ts";
import { describeAbout, expectWhatIsMeasured } from "./roundTrip.ts";

/** Parts in one loop, each wired to the next; the first is the battery. */
export function circuitLoop(parts: readonly Pick<CircuitPart, "id" | "type">[]): CircuitDesign {
  const ports = ({ type }: Pick<CircuitPart, "type">) =>
    type === "voltage-source" ? (["n", "p"] as const) : (["a", "b"] as const);
  return {
    version: 1,
    parts: parts.map((part, i): CircuitPart => {
      const place = { x: 2 + 3 * (i % 4), y: 2 + 3 * Math.floor(i / 4), rot: 0 as const };
      const value = part.type === "voltage-source" ? 9 : 100;
      return { ...part, ...place, ...(part.type === "switch" ? { closed: true } : { value }) };
    }),
    wires: parts.map((part, i) => {
      const next = parts[(i + 1) % parts.length]!;
      return {
        id: `w${i + 1}`,
        a: { part: part.id, port: ports(part)[1] },
        b: { part: next.id, port: ports(next)[0] },
      };
    }),
  };
}

export const adjustablePart = (
  part: string,
  changes: Partial<ElectricalParam>,
): ElectricalParam => ({
  part,
  control: "slider",
  min: 1,
  max: 1000,
  step: null,
  options: [],
  label: {},
  hint: {},
  ...changes,
});

/** A finished lesson about one resistor, with a builder whose challenge an example meets. */
export function circuitDraft(): StudioDraft {
  const draft = describeAbout(newDraft("electrical"));
  const design = circuitLoop([
    { id: "bat1", type: "voltage-source" },
    { id: "r1", type: "resistor" },
  ]);
  const measures: ElectricalMeasure[] = [{ part: "r1", quantity: "current", label: {} }];
  draft.experiment = {
    ...newElectricalExperiment(),
    title: { en: "Current", ru: "Ток" },
    objective: { en: "Measure it", ru: "Измерьте его" },
    design,
    params: [adjustablePart("r1", { step: 1 })],
    measures,
    cases: [{ id: "case1", title: {}, values: { p_r1: 450 }, expected: {} }],
  };
  const example = structuredClone(design);
  example.parts[1]!.value = 1000;
  draft.examples = [{ id: "ex1", title: { en: "One", ru: "Один" }, design: example }];
  const current = { metric: "battery_current", op: "approx", value: 0.009, ref: null, tol: 1e-9 };
  draft.challenges = [
    {
      id: "ch1",
      title: { en: "9 mA", ru: "9 мА" },
      text: { en: "Let 9 mA flow.", ru: "Пустите ток 9 мА." },
      hint: {},
      conditions: [current as StudioDraft["challenges"][0]["conditions"][0]],
      raw: null,
    },
  ];
  expectWhatIsMeasured(draft);
  return draft;
}

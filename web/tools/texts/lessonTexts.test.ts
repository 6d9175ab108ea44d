import { expect, test } from "vitest";
import type { ExperimentDocument } from "../../../core/src/documents/experiment.ts";
import { samplePack, slopeParameters, slopeScene } from "../../../core/src/testing/loadedPack.ts";
import {
  expectedCases,
  lessonSummary,
  measurementRows,
  parameterControls,
  sceneTools,
  snapToControl,
} from "./lessonTexts.ts";

const parameters: ExperimentDocument["parameters"] = [
  { id: "r", labelKey: "r", descriptionKey: "r.about", unit: "ohm", default: 1, min: 0, max: 5 },
  { id: "s", labelKey: "s", unit: "1", default: 0, min: 0, max: 1, step: 1 },
  { id: "c", labelKey: "c", unit: "V", default: 0, min: 0, max: 20 },
];

test("a control offers what the lesson says, else a plain slider", () => {
  const pack = samplePack({
    experiment: { parameters },
    lesson: {
      schemaVersion: "0.1",
      controls: {
        s: { type: "switch", offValue: 0, onValue: 1, onLabelKey: "on", hintKey: "s.hint" },
        c: {
          type: "choice",
          options: [0, 10, 20].map(value => ({ labelKey: `c${value}`, value })),
        },
      },
    },
  });
  pack.locales.set("en", new Map([["r", "Resistance"]]));
  pack.locales.set("ru", new Map([["r", "Сопротивление"]]));
  const [slider, toggle, choice] = parameterControls(pack, "ru-RU");
  expect(slider).toEqual({
    id: "r",
    label: "Сопротивление",
    unit: "Ом",
    min: 0,
    max: 5,
    step: null,
    hint: "r.about",
    kind: "slider",
    presets: [],
  });
  expect(toggle).toMatchObject({ unit: "", offLabel: "0", onLabel: "on", hint: "s.hint", step: 1 });

  const snaps = [
    [slider!, 7, 5],
    [slider!, 2.3, 2.3],
    [toggle!, 0.5, 0],
    [toggle!, 0.6, 1],
    [choice!, 5, 0],
    [choice!, 16, 20],
  ] as const;
  for (const [control, value, held] of snaps) expect(snapToControl(control, value)).toBe(held);
});

test("an experiment without a lesson has its objective as the goal", () => {
  expect(lessonSummary(samplePack({}), "en")).toEqual({
    title: "pack.title",
    summary: "pack.description",
    goals: ["experiment.objective"],
    steps: [],
    hasLesson: false,
  });
});

test("only tools that fit the scene are offered", () => {
  const scene = slopeScene();
  const plank = scene.bodies!.find(({ type }) => type === "static")!.id;
  const cube = scene.bodies!.find(({ type }) => type === "dynamic")!;
  const handle: [number, number, number] = [5, 0, 0];
  const turn = { type: "rotate-handle", axis: "z", handle } as const;
  const slide = { type: "slide-start", min: -4, max: 4 } as const;
  const pack = samplePack({
    scene,
    experiment: { parameters: slopeParameters(0.1, 30) },
    lesson: {
      schemaVersion: "0.1",
      tools: [
        { ...turn, body: plank, parameter: "friction" },
        { ...turn, body: plank, parameter: "angle" },
        { ...turn, body: "none", parameter: "angle" },
        { ...slide, body: plank },
        { ...slide, body: cube.id, hintKey: "hint" },
      ],
    },
  });
  expect(sceneTools(pack, "en")).toEqual([
    expect.objectContaining({ type: "rotate-handle", parameter: "angle", offset: 0, hint: null }),
    { ...slide, body: cube.id, parent: cube.transform.parent, hint: "hint" },
  ]);
});

test("results whose numbers mean words lose the legend in their label", () => {
  const measurements: ExperimentDocument["measurements"] = [
    { id: "a", labelKey: "Hit (1 yes, 0 no)", quantity: "design_value", key: "hit:m1", unit: "1" },
    {
      id: "b",
      labelKey: "Goal (-1 if never)",
      quantity: "design_value",
      key: "goal_time",
      unit: "s",
    },
    { id: "c", labelKey: "Way (-1 if never)", quantity: "distance_traveled", unit: "m" },
  ];
  const expected = [{ id: "e", titleKey: "case", parameters: { r: 1 }, outcomes: [] }];
  const pack = samplePack({ experiment: { measurements, expected } });
  expect(measurementRows(pack, "en")).toEqual([
    { id: "a", label: "Hit", unit: "", unitId: "1", count: true, kind: "yesno" },
    { id: "b", label: "Goal", unit: "s", unitId: "s", kind: "notReached" },
    { id: "c", label: "Way (-1 if never)", unit: "m", unitId: "m" },
  ]);
  const [example] = expectedCases(pack, "en");
  example!.parameters.r = 2;
  expect(pack.experiment.expected[0]!.parameters.r).toBe(1);
});

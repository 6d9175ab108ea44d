import { expect, test } from "vitest";
import { checkPack } from "../packs/check.ts";
import { createEngineRegistry } from "../run/engines.ts";
import { type SamplePack, samplePack } from "./samplePack.ts";

export type Change = (pack: SamplePack) => void;

const registry = createEngineRegistry();

/**
 * Applies changes to the sample pack, checks it and returns its problems as "CODE place: message".
 */
function problemsOf(...changes: Change[]): string[] {
  const archive = samplePack(pack => {
    for (const change of changes) change(pack);
  });
  const { error, problems } = checkPack(archive, registry);
  // a document that breaks its schema never reaches these checks
  if (error && problems.length === 0) throw new Error(`${error.code} ${error.message}`);
  return problems.map(({ code, where, message }) => `${code} ${where}: ${message}`);
}

/** Tests that a lesson has no problems, and which ones each of the changes causes. */
export function cases(lesson: Change, list: [name: string, change: Change, ...string[]][]): void {
  test("a sound lesson has no problems", () => expect(problemsOf(lesson)).toEqual([]));
  test.each(list)("%s", (_, change, ...problems) => {
    expect(problemsOf(lesson, change)).toEqual(problems);
  });
}

export const newest: Change = p => {
  p.manifest.formatVersion = "0.6";
};

/** Turns the falling box into a lesson on one domain document, with nothing on the stage. */
export function lessonOn(
  name: string,
  document: object,
  engine: object,
  integrator: string,
): Change {
  return p => {
    newest(p);
    p.manifest.entry[name] = `${name}.json`;
    p.manifest.compat.requiredEngines = [{ min: "0.0.1", maxExclusive: "9.0.0", ...engine }];
    p.documents[name] = structuredClone(document);
    const { scene, experiment } = p.documents;
    for (const member of ["environment", "physicsMaterials", "bodies"]) delete scene[member];
    scene.visuals = [];
    Object.assign(experiment.determinism, { engine: (engine as { id: string }).id, integrator });
    experiment.determinism.fixedTimestep = 0.01;
    experiment.measurements = [
      { id: "time", labelKey: "title", quantity: "elapsed_time", unit: "s" },
    ];
    experiment.expected[0].outcomes[0].measurement = "time";
  };
}

/** A parameter for the sample's experiment. */
export const parameter = (id: string, unit: string, min: number, max: number, initial = min) => ({
  id,
  labelKey: "title",
  unit,
  min,
  max,
  default: initial,
});

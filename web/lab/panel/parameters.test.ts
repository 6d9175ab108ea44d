import { afterEach, expect, test, vi } from "vitest";
import { samplePack, slopeParameters, slopeScene } from "../../../core/src/testing/loadedPack.ts";
import { pagelessLab } from "../testing.ts";

afterEach(() => vi.unstubAllGlobals());

test("a ready example runs as the lesson has it, whatever the learner set before", async () => {
  const { app } = pagelessLab();
  const parameters = slopeParameters(0.1, 30);
  const scene = slopeScene();
  const cube = scene.bodies!.find(({ type }) => type === "dynamic")!.id;
  const steep = { id: "steep", titleKey: "steep", parameters: { angle: 40 }, outcomes: [] };
  const lesson = {
    schemaVersion: "0.1" as const,
    tools: [{ type: "slide-start" as const, body: cube, min: -2, max: 2 }],
  };
  await app.adopt(samplePack({ scene, experiment: { parameters, expected: [steep] }, lesson }), {});
  const defaults = { ...app.params };
  const [other] = parameters.filter(({ id }) => id !== "angle");
  app.setParam(other!.id, other!.max);
  app.setEdit(cube, 1);
  app.saves.stored();

  app.applyExample("steep");
  expect(app.session?.parameters).toEqual({ ...defaults, angle: 40 });
  expect([app.edits, app.fromCase, app.saves.state]).toEqual([{}, "steep", "dirty"]);
  app.setParam("angle", 41);
  expect(app.fromCase).toBeUndefined();
});

import { afterEach, expect, test, vi } from "vitest";
import { labEnglishTexts, labText, labTexts } from "../i18n/labTexts.ts";
import { onPreviewMessage } from "./preview.ts";
import { pagelessLab } from "./testing.ts";

afterEach(() => {
  labTexts.register(labEnglishTexts);
  vi.unstubAllGlobals();
});

test("texts that are being written replace only what they say rightly", async () => {
  const { app } = pagelessLab();
  const parent = {};
  vi.stubGlobal("window", { parent });
  vi.stubGlobal("location", { origin: "here" });
  const preview = (catalog: object) =>
    onPreviewMessage(app, {
      source: parent,
      origin: "here",
      data: { type: "vornalis-preview-catalog", catalog },
    } as MessageEvent);

  const strings = { start: "Go!", pause: 7, reset: "<b>Reset</b>", st_scale: "no number" };
  await preview({ language: "en", namespace: "lab", strings, keptInSource: 5, source: "x" });
  expect((["start", "pause", "reset", "title"] as const).map(key => labText("en", key))).toEqual([
    "Go!",
    ...["pause", "reset", "title"].map(key => labEnglishTexts.strings[key]),
  ]);
  await preview({ language: "en", namespace: "lab", strings: null });
  expect(labText("en", "start")).toBe("Go!");
});

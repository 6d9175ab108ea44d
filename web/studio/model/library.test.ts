import { expect, test } from "vitest";
import { buildLesson, listLessons } from "../../../core/src/node/library.ts";
import { exportDraft, openDraft, registry } from "./testing/roundTrip.ts";

const lessons = listLessons("lessons").map(({ group, name }) => {
  const { bytes } = buildLesson("lessons", group, name, registry);
  const opened = openDraft(bytes);
  return { name, ...opened, opens: opened.draft.passthrough ? "experiment kept" : "editable" };
});

test.each(lessons)("a teacher can change $name ($opens)", ({ draft, assets }) => {
  draft.info.title = { ...draft.info.title, en: "My own lesson" };
  const bytes = exportDraft(draft, assets);
  const again = openDraft(bytes);
  expect(again.draft.info.title.en).toBe("My own lesson");
  expect(exportDraft(again.draft, again.assets)).toEqual(bytes);
});

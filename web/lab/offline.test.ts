import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { LessonCatalogEntry } from "../../core/src/packs/catalog.ts";
import { byId } from "../page/dom.ts";
import { OfflineCard } from "./offline.ts";
import { pagelessLab } from "./testing.ts";

const device = vi.hoisted(() => ({ supported: true, kept: [] as string[] }));
vi.mock("../platform/index.ts", async original => ({
  ...(await original<object>()),
  offlineSupported: () => device.supported,
  cachedPackPaths: async () => new Set(device.kept.map(file => `/lab/packs/${file}`)),
  offlineStatus: async () => ({ state: "incomplete", files: 40, kept: 30 }),
  storageEstimate: async () => Promise.reject(new Error("not told")),
}));

beforeEach(() => vi.stubGlobal("location", { href: "https://school.example/lab/?lang=en" }));
afterEach(() => vi.unstubAllGlobals());

const tenMegabytes = 10 * 1024 * 1024;

function offlineCard() {
  pagelessLab();
  const entry = (file: string, size: number) => ({ file, size, id: file, group: "logic" });
  const entries = [entry("a", tenMegabytes), entry("b", tenMegabytes - 1)] as LessonCatalogEntry[];
  return new OfflineCard({
    lang: () => "en",
    preview: () => false,
    entries: () => entries,
    lesson: () => undefined,
    direction: () => undefined,
    status: () => {},
    changed: () => {},
  });
}

it.each([
  [[], "Lessons kept here: 0 of 2 (0.0 MB)."],
  [["a"], "Lessons kept here: 1 of 2 (10 MB)."],
  [["b", "no-longer-listed"], "Lessons kept here: 1 of 2 (10.0 MB)."],
])("tells what the device keeps of %j", async (kept, text) => {
  Object.assign(device, { supported: true, kept });
  const card = offlineCard();
  await card.render();
  expect(byId("offStatus").textContent).toBe(text);
  expect([...(card.kept ?? [])]).toEqual(kept.slice(0, 1));
  expect(byId("offApp").textContent).toMatch(/30 of 40 files/);
  expect(byId("offSaveDir").hidden).toBe(true);
});

it("does nothing where the browser can't keep the page", async () => {
  device.supported = false;
  const card = offlineCard();
  await card.render();
  expect(card.kept).toBeUndefined();
});

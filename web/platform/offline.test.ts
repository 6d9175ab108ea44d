import { afterEach, expect, test, vi } from "vitest";
import { cachedPackPaths, fetchAll, offlineStatus, registerOffline } from "./offline.ts";
import { OfflineWorker } from "./offlineWorker.ts";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("without a service worker nothing is registered and nothing is kept", async () => {
  // a touch of the browser's workers would throw here
  vi.stubGlobal("navigator", {});
  const callbacks = { update: vi.fn(), ready: vi.fn() };
  expect(await registerOffline(callbacks)).toBe(false);
  expect(await offlineStatus()).toEqual({ state: "none" });
  expect(await cachedPackPaths()).toEqual(new Set());
  expect(callbacks.ready).not.toHaveBeenCalled();
});

test("fetches one address after the other and counts what fails", async () => {
  vi.stubGlobal("fetch", async (address: string) => {
    if (address === "gone") throw new TypeError("no network");
    return new Response("", { status: address === "missing" ? 404 : 200 });
  });
  const reports: number[][] = [];
  const result = await fetchAll(["a", "missing", "gone", "b"], (...counts) => reports.push(counts));
  expect(result).toEqual({ saved: 2, failed: 2 });
  expect(reports).toEqual([
    [1, 0],
    [1, 1],
    [1, 2],
    [2, 2],
  ]);
});

/** A registered worker whose replies the test sends. */
function fakeWorker() {
  let port: MessagePort | undefined;
  const active = {
    postMessage: (_message: object, [given]: MessagePort[]) => {
      port = given;
    },
  };
  const serviceWorker = {
    ready: Promise.resolve({ active }),
    getRegistration: async () => ({ active }),
  };
  vi.stubGlobal("navigator", { serviceWorker, onLine: true });
  const settle = () => new Promise(resolve => setImmediate(resolve));
  return async (reply: object) => {
    await settle();
    port?.postMessage(reply);
    // a message takes a few turns from one port to the other
    for (let i = 0; i < 5; i++) await settle();
  };
}

test.each([
  ["ready", 4],
  ["incomplete", 3],
])("a worker's status is %s with %i files of 4", async (state, kept) => {
  const reply = fakeWorker();
  const status = new OfflineWorker().status();
  await reply({ version: "1", files: 4, kept });
  expect(await status).toEqual({ state, version: "1", files: 4, kept });
});

test("a download lasts as long as the worker keeps reporting", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const reply = fakeWorker();
  const report = vi.fn();
  const download = new OfflineWorker().download(report);
  for (const progress of [0, 1, 2]) {
    await reply({ progress, total: 3 });
    vi.advanceTimersByTime(14000);
  }
  await reply({ done: true, files: 3, kept: 3 });
  expect(await download).toEqual({ ok: true, offline: false, newer: false, files: 3, kept: 3 });
  expect(report.mock.calls).toEqual([
    [1, 3],
    [2, 3],
  ]);

  const silent = new OfflineWorker().download(report);
  await reply({ progress: 1, total: 3 });
  vi.advanceTimersByTime(15001);
  expect(await silent).toEqual({ ok: false, files: 0, kept: 0 });
});

import {
  type DownloadResult,
  type OfflineCallbacks,
  type OfflineStatus,
  OfflineWorker,
} from "./offlineWorker.ts";

export type { DownloadResult, OfflineCallbacks, OfflineStatus } from "./offlineWorker.ts";

// The pages have no service worker yet. Everything that needs one answers for a page without it.

const worker = new OfflineWorker();
const packCache = "vornalis-packs";

/** Whether the pages can be kept on the device for use without a network. */
export function offlineSupported(_scope: object = globalThis): boolean {
  return false;
}

/** Resolves with whether a worker keeps the pages from now on. */
export async function registerOffline(callbacks: OfflineCallbacks): Promise<boolean> {
  return offlineSupported() && worker.register(callbacks);
}

export async function offlineStatus(): Promise<OfflineStatus> {
  return offlineSupported() ? worker.status() : { state: "none" };
}

/** Has the worker keep the whole application; `report` learns of the files done and in total. */
export async function downloadForOffline(
  report: (done: number, total: number) => void,
): Promise<DownloadResult> {
  return offlineSupported() ? worker.download(report) : { ok: false, files: 0, kept: 0 };
}

export async function checkForUpdate(): Promise<"none" | "offline" | "update" | "current"> {
  return offlineSupported() ? worker.checkForUpdate() : "none";
}

/** Reloads the page, with a waiting new version where there is one. */
export function applyUpdate(): void {
  if (!offlineSupported() || !worker.switchToWaiting(() => location.reload())) location.reload();
}

/** The address paths of the lessons that are kept on the device. */
export async function cachedPackPaths(): Promise<Set<string>> {
  if (!offlineSupported()) return new Set();
  const cache = await caches.open(packCache);
  return new Set((await cache.keys()).map(request => new URL(request.url).pathname));
}

export async function clearPackCache(): Promise<void> {
  if (offlineSupported()) await caches.delete(packCache);
}

export async function removeOffline(): Promise<void> {
  if (offlineSupported()) await worker.remove();
}

/** Fetches the addresses one by one past the browser's own cache, for a worker to keep. */
export async function fetchAll(
  addresses: Iterable<string>,
  report: (saved: number, failed: number) => void,
): Promise<{ saved: number; failed: number }> {
  let saved = 0;
  let failed = 0;
  for (const address of addresses) {
    try {
      const response = await fetch(address, { cache: "no-cache" });
      await response.arrayBuffer();
      if (response.ok) saved++;
      else failed++;
    } catch {
      failed++;
    }
    report(saved, failed);
  }
  return { saved, failed };
}

/** How much of the browser's room the pages use, as far as the browser tells. */
export async function storageEstimate(): Promise<
  { usage: number; quota: number; persisted: boolean } | undefined
> {
  // absent in older browsers and on pages without a secure connection
  const storage: Partial<StorageManager> | undefined = navigator.storage;
  if (!storage?.estimate) return undefined;
  const { usage = 0, quota = 0 } = await storage.estimate();
  return { usage, quota, persisted: (await storage.persisted?.()) ?? false };
}

/** Asks the browser not to clear the pages' data when room runs out. */
export async function requestPersistence(): Promise<boolean> {
  const storage: Partial<StorageManager> | undefined = navigator.storage;
  return (await storage?.persist?.()) ?? false;
}

import type {
  DownloadResult,
  OfflineCallbacks,
  OfflineStatus,
  OfflineWorker,
} from "./offlineWorker.ts";

export type { DownloadResult, OfflineCallbacks, OfflineStatus } from "./offlineWorker.ts";

// The pages have no service worker yet, so functions that need one behave as if it weren't
// installed.

let found: Promise<OfflineWorker> | undefined;
/** Its code comes only where it has something to do. */
const worker = (): Promise<OfflineWorker> => {
  found ??= import("./offlineWorker.ts").then(({ OfflineWorker }) => new OfflineWorker());
  return found;
};
const packCache = "vornalis-packs";

/** Whether the pages can be kept on the device for use without a network. */
export function offlineSupported(_scope: object = globalThis): boolean {
  return false;
}

/** Registers the service worker. Resolves to false when that isn't possible. */
export async function registerOffline(callbacks: OfflineCallbacks): Promise<boolean> {
  return offlineSupported() && (await worker()).register(callbacks);
}

export async function offlineStatus(): Promise<OfflineStatus> {
  return offlineSupported() ? (await worker()).status() : { state: "none" };
}

/**
 * Lets the worker cache the whole application. Calls `report` with the numbers of cached and of all
 * files.
 */
export async function downloadForOffline(
  report: (done: number, total: number) => void,
): Promise<DownloadResult> {
  return offlineSupported() ? (await worker()).download(report) : { ok: false, files: 0, kept: 0 };
}

export async function checkForUpdate(): Promise<"none" | "offline" | "update" | "current"> {
  return offlineSupported() ? (await worker()).checkForUpdate() : "none";
}

/** Reloads the page, and switches to a new version if one is waiting. */
export async function applyUpdate(): Promise<void> {
  const reload = () => location.reload();
  if (!offlineSupported() || !(await worker()).switchToWaiting(reload)) reload();
}

/** The URL paths of the lessons cached on the device. */
export async function cachedPackPaths(): Promise<Set<string>> {
  if (!offlineSupported()) return new Set();
  const cache = await caches.open(packCache);
  return new Set((await cache.keys()).map(request => new URL(request.url).pathname));
}

export async function clearPackCache(): Promise<void> {
  if (offlineSupported()) await caches.delete(packCache);
}

export async function removeOffline(): Promise<void> {
  if (offlineSupported()) await (await worker()).remove();
}

/**
 * Fetches the addresses one after the other, revalidating the browser's cache, so that a worker can
 * cache them.
 */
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

/** The storage that the pages use and may use, if the browser reports it. */
export async function storageEstimate(): Promise<
  { usage: number; quota: number; persisted: boolean } | undefined
> {
  // absent in older browsers and on pages without a secure connection
  const storage: Partial<StorageManager> | undefined = navigator.storage;
  if (!storage?.estimate) return undefined;
  const { usage = 0, quota = 0 } = await storage.estimate();
  return { usage, quota, persisted: (await storage.persisted?.()) ?? false };
}

/** Asks the browser not to clear the pages' data when storage runs out. */
export async function requestPersistence(): Promise<boolean> {
  const storage: Partial<StorageManager> | undefined = navigator.storage;
  return (await storage?.persist?.()) ?? false;
}

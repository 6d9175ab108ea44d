export interface OfflineCallbacks {
  /** A new version is installed and waits. */
  update(): void;
  /** A worker now controls the page. */
  ready(): void;
}

export interface OfflineStatus {
  readonly state: "none" | "preparing" | "ready" | "incomplete";
  readonly version?: string;
  readonly files?: number;
  readonly kept?: number;
}

export interface DownloadResult {
  readonly ok: boolean;
  /** There is no network. */
  readonly offline?: boolean;
  /** The server has a newer version than the one that is kept. */
  readonly newer?: boolean;
  readonly files: number;
  readonly kept: number;
}

/** The worker's reply to a status or download request. */
interface WorkerReply {
  readonly version?: string;
  readonly files?: number;
  readonly kept?: number;
  readonly progress?: number;
  readonly total?: number;
  readonly done?: boolean;
  readonly error?: string;
  readonly offline?: boolean;
  readonly newer?: boolean;
}

const script = "/offline-worker.js";
const scope = "/";
const shellCaches = "vornalis-shell-";
const statusMs = 5000;
const silenceMs = 15000;
const readyMs = 60000;
const retryMs = 1500;

/** The page's side of the service worker that keeps the application on the device. */
export class OfflineWorker {
  private registration: ServiceWorkerRegistration | undefined;
  private callbacks: OfflineCallbacks | undefined;

  async register(callbacks: OfflineCallbacks): Promise<boolean> {
    const { serviceWorker } = navigator;
    this.callbacks = callbacks;
    try {
      const registration = await serviceWorker.register(script, { scope });
      this.registration = registration;
      const watch = () => {
        const { installing } = registration;
        installing?.addEventListener("statechange", () => {
          // the first installation isn't an update
          if (installing.state === "installed" && serviceWorker.controller) callbacks.update();
        });
      };
      if (registration.waiting && serviceWorker.controller) callbacks.update();
      watch();
      registration.addEventListener("updatefound", watch);
      if (serviceWorker.controller) callbacks.ready();
      else onNextController(callbacks.ready);
      return true;
    } catch (error) {
      console.warn("offline use is not available:", error);
      return false;
    }
  }

  async status(): Promise<OfflineStatus> {
    const registration = await this.registered();
    const active = registration?.active;
    if (!active) {
      return { state: registration?.installing || registration?.waiting ? "preparing" : "none" };
    }
    const reply = await askWorker(active, "vornalis-status", reply => reply, statusMs);
    if (!reply) return { state: "preparing" };
    const { version = "", files = 0, kept = 0 } = reply;
    return { state: kept >= files ? "ready" : "incomplete", version, files, kept };
  }

  async download(report: (done: number, total: number) => void): Promise<DownloadResult> {
    if (!this.registration && this.callbacks) await this.register(this.callbacks);
    const ready = await Promise.race([navigator.serviceWorker.ready, pause(readyMs)]);
    const active = ready?.active;
    if (!active) return { ok: false, offline: !navigator.onLine, files: 0, kept: 0 };
    const reply = await askWorker(active, "vornalis-download", reply => {
      if (reply.progress) report(reply.progress, reply.total ?? 0);
      return reply.done ? reply : undefined;
    });
    if (!reply) return { ok: false, files: 0, kept: 0 };
    const { error, offline = false, newer = false, files = 0, kept = 0 } = reply;
    return { ok: !error, offline, newer, files, kept };
  }

  async checkForUpdate(): Promise<"none" | "offline" | "update" | "current"> {
    const registration = await this.registered();
    if (!registration) return "none";
    try {
      await registration.update().catch(() => pause(retryMs).then(() => registration.update()));
    } catch {
      return "offline";
    }
    const { installing } = registration;
    if (installing) await installationEnd(installing);
    return registration.waiting ? "update" : "current";
  }

  /** Activates a waiting new version, then calls `then`. Returns false when none is waiting. */
  switchToWaiting(then: () => void): boolean {
    const waiting = this.registration?.waiting;
    if (!waiting) return false;
    onNextController(then);
    waiting.postMessage({ type: "vornalis-skip-waiting" });
    return true;
  }

  /** Deletes the cached application and unregisters every worker. */
  async remove(): Promise<void> {
    for (const name of await caches.keys()) {
      if (name.startsWith(shellCaches)) await caches.delete(name);
    }
    const registrations = await navigator.serviceWorker.getRegistrations();
    await Promise.all(registrations.map(registration => registration.unregister()));
    this.registration = undefined;
  }

  private async registered(): Promise<ServiceWorkerRegistration | undefined> {
    return this.registration ?? (await navigator.serviceWorker.getRegistration(scope));
  }
}

/**
 * Sends a worker a request. Resolves to the first defined result of `accept` for its replies, or to
 * undefined when no reply comes for `timeout` ms.
 */
export function askWorker<Answer>(
  worker: Pick<ServiceWorker, "postMessage">,
  type: string,
  accept: (reply: WorkerReply) => Answer | undefined,
  timeout = silenceMs,
): Promise<Answer | undefined> {
  return new Promise(resolve => {
    const { port1, port2 } = new MessageChannel();
    const finish = (answer?: Answer) => {
      port1.close();
      resolve(answer);
    };
    let timer = setTimeout(finish, timeout);
    port1.onmessage = ({ data }: MessageEvent<WorkerReply>) => {
      clearTimeout(timer);
      const answer = accept(data);
      if (answer === undefined) timer = setTimeout(finish, timeout);
      else finish(answer);
    };
    worker.postMessage({ type }, [port2]);
  });
}

function onNextController(action: () => void): void {
  navigator.serviceWorker.addEventListener("controllerchange", action, { once: true });
}

function installationEnd(worker: ServiceWorker): Promise<void> {
  return new Promise(resolve => {
    const look = () => {
      if (worker.state === "installed" || worker.state === "redundant") resolve();
    };
    worker.addEventListener("statechange", look);
    look();
  });
}

function pause(ms: number): Promise<undefined> {
  return new Promise(resolve => setTimeout(resolve, ms));
}

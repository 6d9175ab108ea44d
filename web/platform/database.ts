import { type IDBPDatabase, type IDBPObjectStore, openDB } from "idb";

/** A store that a database must have, with the options to create it by. */
export type DatabaseStore = readonly [name: string, options?: IDBObjectStoreParameters];

/** How long opening a database may take; a browser can leave the request unanswered for ever. */
const openMs = 5000;

/**
 * Opens a browser database and sees to it that the stores exist. Databases have no fixed version:
 * whoever first needs a store adds it, and the others keep what they hold.
 */
export async function openDatabase(
  name: string,
  stores: readonly DatabaseStore[],
  patienceMs = openMs,
): Promise<IDBPDatabase> {
  if (typeof indexedDB === "undefined") throw new Error("this browser has no storage for pages");
  const upgrade = (database: IDBPDatabase) => {
    for (const [store, options] of stores) {
      if (!database.objectStoreNames.contains(store)) database.createObjectStore(store, options);
    }
  };
  // another page may add a store of its own to the same new version, hence the second look
  let version: number | undefined;
  while (true) {
    const database = await opened(openDB(name, version, { upgrade }), patienceMs);
    if (stores.every(([store]) => database.objectStoreNames.contains(store))) return database;
    version = database.version + 1;
    database.close();
  }
}

/** The opened database, or a refusal once the time is up; an answer after that is closed again. */
async function opened(opening: Promise<IDBPDatabase>, patienceMs: number): Promise<IDBPDatabase> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const refusal = new Promise<never>((_, reject) => {
    timer = setTimeout(() => {
      reject(new Error("the browser's storage does not answer"));
      opening.then(late => late.close()).catch(() => {});
    }, patienceMs);
  });
  try {
    return await Promise.race([opening, refusal]);
  } finally {
    clearTimeout(timer);
  }
}

/**
 * One request on one store, on a connection of its own. It resolves when the transaction is
 * complete, so what was written is then safe; after a failure everything is as it was before.
 */
export async function transact<Result, Mode extends "readonly" | "readwrite">(
  name: string,
  store: string | DatabaseStore,
  mode: Mode,
  action: (store: IDBPObjectStore<unknown, [string], string, Mode>) => Promise<Result>,
  patienceMs?: number,
): Promise<Result> {
  const declared: DatabaseStore = typeof store === "string" ? [store] : store;
  const database = await openDatabase(name, [declared], patienceMs);
  try {
    // a learner's work must outlast a dead battery, not only a closed page
    const transaction = database.transaction(declared[0], mode, { durability: "strict" });
    const request = action(transaction.store);
    // a failed request ends the transaction, which then tells the reason
    request.catch(() => {});
    await transaction.done;
    return await request;
  } finally {
    database.close();
  }
}

import { type IDBPDatabase, type IDBPObjectStore, openDB } from "idb";

/** A store that a database must have, with the options to create it by. */
export type DatabaseStore = readonly [name: string, options?: IDBObjectStoreParameters];

/**
 * Opens a browser database and sees to it that the stores exist. Databases have no fixed version:
 * whoever first needs a store adds it, and the others keep what they hold.
 */
export async function openDatabase(
  name: string,
  stores: readonly DatabaseStore[],
): Promise<IDBPDatabase> {
  const upgrade = (database: IDBPDatabase) => {
    for (const [store, options] of stores) {
      if (!database.objectStoreNames.contains(store)) database.createObjectStore(store, options);
    }
  };
  // another page may add a store of its own to the same new version, hence the second look
  let version: number | undefined;
  while (true) {
    const database = await openDB(name, version, { upgrade });
    if (stores.every(([store]) => database.objectStoreNames.contains(store))) return database;
    version = database.version + 1;
    database.close();
  }
}

/**
 * One request on one store, on a connection of its own. It resolves when the transaction is
 * complete, so what was written is then safe; after a failure everything is as it was before.
 */
export async function transact<Result, Mode extends "readonly" | "readwrite">(
  name: string,
  store: string,
  mode: Mode,
  action: (store: IDBPObjectStore<unknown, [string], string, Mode>) => Promise<Result>,
): Promise<Result> {
  const database = await openDatabase(name, [[store]]);
  try {
    // a learner's work must outlast a dead battery, not only a closed page
    const transaction = database.transaction(store, mode, { durability: "strict" });
    const request = action(transaction.store);
    // a failed request ends the transaction, which then tells the reason
    request.catch(() => {});
    await transaction.done;
    return await request;
  } finally {
    database.close();
  }
}

import type { DraftRecord, DraftStore } from "./model/draftStores.ts";

const prefix = "vornalis.studio.unsaved.";

// A page that is being closed can't wait for the drafts' store, but local storage takes a text at
// once. What stands there is moved to the store by the next page.

/** Keeps an edit that the store doesn't have yet. Tells whether there was room for it. */
export function keepUnsaved({ source: _bytes, ...record }: DraftRecord): boolean {
  try {
    localStorage.setItem(prefix + record.uid, JSON.stringify(record));
    return true;
  } catch {
    return false;
  }
}

/** The store has the draft now. */
export function forgetUnsaved(uid: string): void {
  try {
    localStorage.removeItem(prefix + uid);
  } catch {
    // then nothing was kept either
  }
}

function unsavedKeys(): string[] {
  try {
    return Object.keys(localStorage).filter(key => key.startsWith(prefix));
  } catch {
    return [];
  }
}

export const hasUnsaved = (): boolean => unsavedKeys().length > 0;

/** Brings what closed pages have kept into the store, where it is newer than what is there. */
export async function storeUnsaved(store: DraftStore): Promise<void> {
  for (const key of unsavedKeys()) {
    try {
      const kept = JSON.parse(localStorage.getItem(key) ?? "") as DraftRecord;
      const stored = await store.get(kept.uid);
      if (!stored || stored.updatedAt < kept.updatedAt) {
        // the store refuses what couldn't be read again
        await store.put({ ...kept, source: stored?.source ?? null });
        await store.setLast(kept.uid);
      }
      localStorage.removeItem(key);
    } catch (failure) {
      console.warn("an edit of a closed page could not be stored:", failure);
    }
  }
}

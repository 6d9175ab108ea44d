/**
 * The device has no room, lets the page keep nothing, hasn't answered so far, or can't do it with the
 * thing itself.
 */
export type StorageReason = "full" | "none" | "silent" | "large" | "damaged" | "backup";

/** Something can't be stored or read again, for a reason that the page has words for. */
export class StorageFault extends Error {
  constructor(
    readonly reason: StorageReason,
    message: string,
  ) {
    super(message);
  }
}

/** Why something couldn't be stored or read, if that is known. */
export function storageReason(failure: unknown): StorageReason | undefined {
  if (failure instanceof StorageFault) return failure.reason;
  const full = failure instanceof DOMException && failure.name === "QuotaExceededError";
  return full ? "full" : undefined;
}

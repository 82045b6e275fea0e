/** The ids that are still to be stamped, by the very bytes of the file. */
const missingStamps = new WeakMap<Uint8Array, ReadonlySet<string>>();

/** The ids that the annotations of a file have only by their place; undefined for bytes that were never read. */
export function idStampsFor(bytes: Uint8Array): ReadonlySet<string> | undefined {
  return missingStamps.get(bytes);
}

export function noteMissingStamps(bytes: Uint8Array, ids: Iterable<string>): void {
  missingStamps.set(bytes, new Set(ids));
}

export function markIdStampsDone(bytes: Uint8Array): void {
  missingStamps.set(bytes, new Set());
}

/** Bytes made from others that needed no stamps need none either. */
export function carryIdStampState(from: Uint8Array, to: Uint8Array): void {
  if (missingStamps.get(from)?.size === 0 && !missingStamps.has(to)) markIdStampsDone(to);
}

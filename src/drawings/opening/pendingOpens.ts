import type { FileToken } from "@quorvel/core/bridge/files";
import { Emitter } from "@quorvel/core/events/emitter";

/** Tells the files that the desktop's shell has opened, or tried to in vain. */
export const shellOpens = new Emitter<{ ended: FileToken }>();

/** Drawings that are being opened, and those that wait for their turn to be. */
const pending = new Set<AbortController>();

export function addPendingOpen(open: AbortController): void {
  pending.add(open);
}

export function endPendingOpen(open: AbortController): void {
  pending.delete(open);
}

/** Why an open ends that the person closes, while others only give way to what they want to see first. */
export const CLOSED = new DOMException("It was closed before it was open.", "AbortError");

/**
 * The person's next open, change of tab or close comes first: gives up what is still being opened, and tells whether there
 * was any. Whoever calls this shows something else.
 */
export function dropPendingOpens(reason?: typeof CLOSED): boolean {
  const dropped = [...pending];
  pending.clear();
  for (const open of dropped) open.abort(reason);
  return dropped.length > 0;
}

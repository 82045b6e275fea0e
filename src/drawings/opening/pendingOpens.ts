/** Drawings that are being opened, and those that wait for their turn to be. */
const pending = new Set<AbortController>();

export function addPendingOpen(open: AbortController): void {
  pending.add(open);
}

export function endPendingOpen(open: AbortController): void {
  pending.delete(open);
}

/**
 * The person's next open, change of tab or close comes first: gives up what is still being opened, and tells whether there
 * was any. Whoever calls this shows something else.
 */
export function dropPendingOpens(): boolean {
  const dropped = [...pending];
  pending.clear();
  for (const open of dropped) open.abort();
  return dropped.length > 0;
}

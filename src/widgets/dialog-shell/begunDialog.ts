import { wait } from "@quorvel/core/events/wait";

/** Somebody has typed or chosen something in it that would be lost with the drawing in front. */
const BEGUN = "dialog[data-begun]:not([data-outlives-drawing])";
const LOOK_EVERY_MS = 100;

export function isDialogBegun(): boolean {
  return globalThis.document?.querySelector(BEGUN) != null;
}

/** Ends earlier when the signal aborts. */
export async function untilNoDialogBegun(signal: AbortSignal): Promise<void> {
  while (isDialogBegun() && !signal.aborted) await wait(LOOK_EVERY_MS);
}

import { refreshSaveTarget } from "@app/drawings/save-state/saveWatch";
import { isUnsaved } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { wait } from "@quorvel/core/events/wait";
import { ServerUnreachableError } from "../../server-sign-in/serverRequests";
import { library } from "./opened";

/** How often a server that doesn't answer is asked again, unless the network tells earlier that it is back. */
const AGAIN_MS = 15_000;

const waiting = new WeakSet<Drawing>();

/**
 * To be called when the server could not be reached to save a file of it. The person may draw nothing more, so the drawing
 * is saved as soon as the server answers. One that is left meanwhile is saved when it comes back to the front.
 */
export async function saveOnceReachable(drawing: Drawing, fileId: string): Promise<void> {
  if (waiting.has(drawing)) return;
  waiting.add(drawing);
  const isDue = () => frontDrawing() === drawing && isUnsaved(drawing);
  do await untilNextTry();
  while (isDue() && !(await answers(fileId)));
  waiting.delete(drawing);
  if (isDue()) refreshSaveTarget();
}

export async function untilNextTry(): Promise<void> {
  const listening = new AbortController();
  const isOnline = new Promise((resolve) => {
    globalThis.addEventListener("online", resolve, { signal: listening.signal });
  });
  await Promise.race([isOnline, wait(AGAIN_MS)]);
  listening.abort();
}

async function answers(fileId: string): Promise<boolean> {
  try {
    await library().newest(fileId);
    return true;
  } catch (error) {
    return !(error instanceof ServerUnreachableError); // the save itself tells what else is wrong
  }
}

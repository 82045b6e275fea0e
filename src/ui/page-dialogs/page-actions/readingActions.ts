import { currentBytes } from "@app/commands/pages/command-frame/drawingBytes";
import { pageCount } from "@app/commands/pages/command-frame/op";
import { askOnce } from "@quorvel/core/events/workerReply";
import { mayHavePageActions, type OpenCloseActions } from "@quorvel/editing/pages/navigation/pageActionRules";
import { createPageActionsWorker } from "@quorvel/editing/pages/workers/createWorkers";
import { unlessAborted } from "@quorvel/viewer/document/unlessAborted";

/** One record for each page, in their order. A page without one wasn't read: nobody knows what it does. */
export type ReadActions = readonly OpenCloseActions[];

/** Larger drawings aren't read. */
const MAX_BYTES = 33_554_432;
const TIMEOUT_MS = 8000;

const UNREAD: ReadActions = [];
const NO_ACTIONS: OpenCloseActions = { open: null, close: null };

const known = new WeakMap<Uint8Array, Promise<ReadActions>>();

/** What the pages of the drawing in front do. It is read once for the same bytes, and never fails. */
export async function readPageActionsCached(): Promise<ReadActions> {
  const bytes = currentBytes();
  if (!bytes || bytes.length > MAX_BYTES) return UNREAD;
  const reading = known.get(bytes) ?? readActions(bytes);
  known.set(bytes, reading);
  return reading;
}

async function readActions(bytes: Uint8Array): Promise<ReadActions> {
  return mayHavePageActions(bytes) ? readInWorker(bytes) : Array(pageCount()).fill(NO_ACTIONS);
}

async function readInWorker(bytes: Uint8Array): Promise<ReadActions> {
  const worker = startWorker();
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  if (!worker) return (await unlessAborted(readInPage(bytes), signal)) ?? UNREAD;
  const reply = await askOnce<{ readonly actions: ReadActions }>(worker, { bytes }, { signal }).catch(() => null);
  return reply?.actions ?? UNREAD;
}

function startWorker(): Worker | null {
  try {
    return createPageActionsWorker();
  } catch {
    return null; // the page reads them itself
  }
}

async function readInPage(bytes: Uint8Array): Promise<ReadActions> {
  try {
    const { readPageActions } = await import("@quorvel/editing/pages/navigation/pageActions");
    return await readPageActions(bytes);
  } catch {
    return UNREAD;
  }
}

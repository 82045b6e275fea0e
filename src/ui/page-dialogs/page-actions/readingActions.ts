import { currentBytes, pageCount } from "@app/commands/pages/command-frame";
import { mayHavePageActions, type OpenCloseActions } from "@quorvel/editing/pages/navigation/pageActionRules";
import { createPageActionsWorker } from "@quorvel/editing/pages/workers/createWorkers";

/** One record for each page, in their order. A page without one wasn't read: nobody knows what it does. */
export type ReadActions = readonly OpenCloseActions[];

/** Larger drawings aren't read. */
const MAX_BYTES = 33_554_432;
export const PAGE_ACTIONS_TIMEOUT_MS = 8000;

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
  return mayHavePageActions(bytes) ? readPageActionsInWorker(bytes) : Array(pageCount()).fill(NO_ACTIONS);
}

/** The worker is a new one each time, and ends with its answer or when the time is over. */
export function readPageActionsInWorker(bytes: Uint8Array, timeout = PAGE_ACTIONS_TIMEOUT_MS): Promise<ReadActions> {
  return new Promise((resolve) => {
    const worker = startWorker();
    const settle = (actions: unknown) => {
      clearTimeout(timer);
      worker?.terminate();
      resolve(Array.isArray(actions) ? actions : UNREAD);
    };
    const timer = setTimeout(settle, timeout, UNREAD);
    if (!worker) {
      setTimeout(() => readInPage(bytes).then(settle));
      return;
    }
    worker.onmessage = ({ data }: MessageEvent<{ readonly actions?: unknown }>) => settle(data.actions);
    worker.onerror = () => settle(UNREAD);
    worker.postMessage({ bytes });
  });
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

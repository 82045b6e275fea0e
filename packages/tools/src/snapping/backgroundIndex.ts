import { workerReply } from "@quorvel/core/events/workerReply";
import { type CollectorOptions, GeometryLimitError, type PathReceiver } from "./geometryCollector";
import type { IndexReply, IndexRequest } from "./indexWorker";
import { PageGeometryIndex } from "./pageGeometryIndex";
import { PathRecorder } from "./pathRecording";

const CANNOT_INDEX = "The page's line work can't be indexed";

/** It takes longer to start one than to index most pages. */
let spareWorker: Worker | null = null;

/** Starts the worker of the next index, for whoever knows that one will soon be wanted. */
export function startIndexWorker(): void {
  if (spareWorker) return;
  const worker = newWorker();
  worker.onerror = () => {
    if (spareWorker === worker) spareWorker = null; // the index starts another one, and hears why that fails
  };
  spareWorker = worker;
}

function newWorker(): Worker {
  return new Worker(new URL("./indexWorker.ts", import.meta.url), { type: "module" });
}

function takeWorker(): Worker {
  const worker = spareWorker ?? newWorker();
  spareWorker = null;
  return worker;
}

/**
 * Builds a page's index like `PageGeometryIndex.build`, but in a worker of its own, so that the page stays responsive:
 * a busy sheet takes seconds. Only `fill` runs here; on a long drawing list it should pause now and then.
 */
export async function buildIndexInBackground(
  fill: (builder: PathReceiver) => void | Promise<void>,
  options: CollectorOptions = {},
): Promise<PageGeometryIndex> {
  const worker = takeWorker();
  const send = (request: IndexRequest, transfer: Transferable[] = []) => worker.postMessage(request, transfer);
  try {
    const reply = workerReply<IndexReply>(worker, { failure: CANNOT_INDEX });
    let isAnswered = false;
    const noteAnswer = () => {
      isAnswered = true;
    };
    reply.then(noteAnswer, noteAnswer);
    send({ type: "start", options });
    const recorder = new PathRecorder((numbers) => {
      if (isAnswered) throw new Error(CANNOT_INDEX);
      send({ type: "paths", numbers }, [numbers.buffer]);
    });
    try {
      await fill(recorder);
      recorder.flush();
      send({ type: "finish" });
    } catch (error) {
      if (!isAnswered) throw error; // or else the page was too much before its end, which may never come
    }
    return indexFrom(await reply);
  } finally {
    worker.terminate();
  }
}

function indexFrom(reply: IndexReply): PageGeometryIndex {
  switch (reply.type) {
    case "ready":
      return PageGeometryIndex.revive(reply.index);
    case "limit":
      throw new GeometryLimitError(reply.limit);
    case "failed":
      throw new Error(`${CANNOT_INDEX}: ${reply.message}`);
  }
}

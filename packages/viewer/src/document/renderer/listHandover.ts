import { yieldToLoop } from "@quorvel/pdf/files/pageReaders";
import {
  type MessageChannelHandler,
  OPERATOR_LIST_MESSAGE,
  type OperatorListChunk,
  type RendererWorker,
} from "./workers";

const DRAW_MESSAGE = "ExecuteOperatorList";
const FORGET_PAGE_MESSAGE = "cleanupPage";

/** In operations: as many as the parsing worker gives the page at a time. */
const SLICE_LENGTH = 1000;

/** How long to hand over before input gets a turn, in milliseconds. */
const TURN_MS = 8;

/**
 * Has long drawing lists handed to the worker slice by slice. The renderer sends all that the worker lacks in one
 * message, and to copy half a million operations takes the page a second.
 */
export function handOverInSlices(worker: RendererWorker): void {
  worker.promise.then(
    () => worker.messageHandler && sliceLists(worker, worker.messageHandler),
    () => {}, // the page draws without it
  );
}

function sliceLists(worker: RendererWorker, handler: MessageChannelHandler): void {
  const send = handler.send.bind(handler);
  const sendWithPromise = handler.sendWithPromise.bind(handler);
  let waiting: OperatorListChunk[] = [];
  let handover: Promise<void> | null = null;

  const sendWaiting = (until: number) => {
    while (waiting.length > 0 && performance.now() < until) send(OPERATOR_LIST_MESSAGE, waiting.shift());
  };
  const sendForOneTurn = () => {
    try {
      sendWaiting(performance.now() + TURN_MS);
    } catch {
      worker.destroy(); // its list has a gap now; the page draws without it
    }
  };
  const handOver = async () => {
    do {
      await yieldToLoop();
      sendForOneTurn();
    } while (waiting.length > 0 && !worker.destroyed);
    handover = null;
  };

  handler.send = (name, data, transfers) => {
    if (name === OPERATOR_LIST_MESSAGE && !transfers) {
      waiting.push(...slicesOf(data as OperatorListChunk));
      if (handover) return;
      sendForOneTurn(); // all of it while the file is parsed: the list then comes bit by bit
      if (waiting.length > 0 && !worker.destroyed) handover = handOver();
      return;
    }
    if (name === OPERATOR_LIST_MESSAGE) sendWaiting(Number.POSITIVE_INFINITY);
    if (name === FORGET_PAGE_MESSAGE) {
      const { pageProxyId } = data as OperatorListChunk;
      waiting = waiting.filter((slice) => slice.pageProxyId !== pageProxyId);
    }
    send(name, data, transfers);
  };
  handler.sendWithPromise = async (name, data) => {
    if (name === DRAW_MESSAGE) await handover;
    return sendWithPromise(name, data);
  };
}

function slicesOf(chunk: OperatorListChunk): OperatorListChunk[] {
  const { fnArray, argsArray } = chunk;
  return Array.from({ length: Math.ceil(fnArray.length / SLICE_LENGTH) }, (_, index) => {
    const [start, end] = [index * SLICE_LENGTH, (index + 1) * SLICE_LENGTH];
    return { ...chunk, fnArray: fnArray.slice(start, end), argsArray: argsArray.slice(start, end) };
  });
}

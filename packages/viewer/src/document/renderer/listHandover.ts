import { yieldToLoop } from "@quorvel/core/events/yieldToLoop";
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

interface Slice {
  readonly chunk: OperatorListChunk;
  readonly transfers: Transferable[];
}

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
  let waiting: Slice[] = [];
  let handover: Promise<void> | null = null;

  const sendWaiting = (until: number) => {
    while (waiting.length > 0 && performance.now() < until) {
      const { chunk, transfers } = waiting.shift()!;
      send(OPERATOR_LIST_MESSAGE, chunk, transfers);
    }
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
    if (name === OPERATOR_LIST_MESSAGE) {
      waiting.push(...slicesOf(data as OperatorListChunk, transfers));
      if (handover) return;
      sendForOneTurn(); // all of it while the file is parsed: the list then comes bit by bit
      if (waiting.length > 0 && !worker.destroyed) handover = handOver();
      return;
    }
    if (name === FORGET_PAGE_MESSAGE) {
      const { pageProxyId } = data as OperatorListChunk;
      waiting = waiting.filter(({ chunk }) => chunk.pageProxyId !== pageProxyId);
    }
    send(name, data, transfers);
  };
  handler.sendWithPromise = async (name, data) => {
    if (name === DRAW_MESSAGE) await handover;
    return sendWithPromise(name, data);
  };
}

/** Of the buffers that may be moved, each slice moves those that are operands themselves, and copies the others. */
function slicesOf(chunk: OperatorListChunk, transfers?: readonly Transferable[]): Slice[] {
  const movable = new Set(transfers);
  return Array.from({ length: Math.ceil(chunk.fnArray.length / SLICE_LENGTH) }, (_, index) => {
    const [start, end] = [index * SLICE_LENGTH, (index + 1) * SLICE_LENGTH];
    const argsArray = chunk.argsArray.slice(start, end);
    const buffers = argsArray.flatMap((operands) => (operands instanceof Float32Array ? operands.buffer : []));
    return {
      chunk: { ...chunk, fnArray: chunk.fnArray.slice(start, end), argsArray },
      transfers: buffers.filter((buffer) => movable.has(buffer)),
    };
  });
}

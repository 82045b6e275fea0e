import type { OperatorList } from "../../document/renderer/rendererLibrary";
import { OPERATOR_LIST_MESSAGE, type OperatorListChunk } from "../../document/renderer/workers";

const MAX_NESTING = 3;
const MAX_VISITS = 4_000_000;

interface PageRenders {
  allowing: number;
  forbidding: number;
  /** Of the allowing render. */
  operatorList: () => OperatorList | null;
  /** Part of the drawing list went to the worker for good. */
  sent: boolean;
}

type Send = (name: string, data: unknown, transfers?: Transferable[]) => void;

/**
 * Keeps the page from holding a second copy of what the renderer worker draws. While a page's renders allow it, the
 * page drops the parts of the drawing list that it has sent; buffers from a set size up are moved instead of copied.
 */
export class OperatorListTransfer {
  /** Change only while `counting`. */
  readonly stats = { messages: 0, movedBytes: 0, copiedBytes: 0, clearedOps: 0, dedupeRetries: 0, handedBytes: 0 };
  counting = false;

  readonly #pages = new Map<number, PageRenders>();
  readonly #wrapped = new WeakSet<object>();
  readonly #leastMoved: number;

  /** `leastMoved` is the smallest buffer to move, in bytes; by default none is. */
  constructor(leastMoved = Number.POSITIVE_INFINITY) {
    this.#leastMoved = leastMoved >= 1 ? leastMoved : Number.POSITIVE_INFINITY;
  }

  /**
   * Registers a render of a page. The action returned ends it, once, and tells whether the page's own drawing list has
   * gaps since, so that the page has to be released.
   */
  begin(pageId: number, allowMove: boolean, operatorList: () => OperatorList | null): () => boolean {
    const page = this.#pages.get(pageId) ?? { allowing: 0, forbidding: 0, operatorList, sent: false };
    this.#pages.set(pageId, page);
    if (allowMove) page.operatorList = operatorList;
    const kind = allowMove ? "allowing" : "forbidding";
    page[kind]++;
    let ended = false;
    return () => {
      if (ended) return false;
      ended = true;
      page[kind]--;
      if (page.allowing + page.forbidding === 0) this.#pages.delete(pageId);
      return page.sent;
    };
  }

  allows(pageId: number): boolean {
    const page = this.#pages.get(pageId);
    return !!page && page.allowing > 0 && page.forbidding === 0;
  }

  /** Wraps what sends messages to a renderer worker. False when that isn't one, or was wrapped before. */
  install(messageHandler: unknown): boolean {
    const handler = messageHandler as { send?: Send } | null | undefined;
    if (typeof handler?.send !== "function" || this.#wrapped.has(handler)) return false;
    this.#wrapped.add(handler);
    const send = handler.send.bind(handler);
    handler.send = (name, data, transfers) => {
      if (name === OPERATOR_LIST_MESSAGE && !transfers) this.#sendChunk(send, name, data as OperatorListChunk);
      else send(name, data, transfers);
    };
    return true;
  }

  #sendChunk(send: Send, name: string, chunk: OperatorListChunk): void {
    const allowed = this.allows(chunk.pageProxyId);
    const moves = allowed && Number.isFinite(this.#leastMoved);
    const buffers = this.counting || moves ? wholeBuffers(chunk.argsArray) : [];
    const moved = moves ? buffers.filter(({ byteLength }) => byteLength >= this.#leastMoved) : [];
    if (this.counting) this.#count(allowed, byteLengthOf(buffers), byteLengthOf(moved));
    if (!allowed) {
      send(name, chunk);
      return;
    }
    const page = this.#pages.get(chunk.pageProxyId)!;
    page.sent = true;
    this.#sendMoving(send, name, chunk, moved);
    const cleared = clearSent(page.operatorList(), chunk.argsArray);
    if (this.counting) this.stats.clearedOps += cleared;
  }

  /** A buffer that stands in the list twice fails the message as a whole, so it is sent again with each buffer once. */
  #sendMoving(send: Send, name: string, chunk: OperatorListChunk, buffers: ArrayBuffer[]): void {
    try {
      send(name, chunk, buffers.length > 0 ? buffers : undefined);
    } catch (error) {
      if ((error as Error | null)?.name !== "DataCloneError") throw error;
      if (this.counting) this.stats.dedupeRetries++;
      send(name, chunk, [...new Set(buffers)]);
    }
  }

  #count(allowed: boolean, bytes: number, movedBytes: number): void {
    this.stats.messages++;
    if (allowed) {
      this.stats.movedBytes += movedBytes;
      this.stats.handedBytes += bytes;
    } else {
      this.stats.copiedBytes += bytes;
    }
  }
}

/** Empties the end of a drawing list when that is what was just sent, and counts the operations emptied. */
function clearSent(list: OperatorList | null, sent: readonly unknown[]): number {
  const kept = list?.argsArray;
  const start = (kept?.length ?? 0) - sent.length;
  if (!kept || start < 0 || sent.some((operands, index) => kept[start + index] !== operands)) return 0;
  let cleared = 0;
  for (let i = start; i < kept.length; i++) {
    if (kept[i] === null) continue;
    kept[i] = null;
    cleared++;
  }
  return cleared;
}

/** The buffers that a message would copy whole, each as often as it is met. */
function wholeBuffers(operands: readonly unknown[]): ArrayBuffer[] {
  const buffers: ArrayBuffer[] = [];
  let visits = 0;
  const walk = (values: readonly unknown[], nesting: number) => {
    for (const value of values) {
      if (++visits > MAX_VISITS) return;
      if (ArrayBuffer.isView(value)) {
        const { buffer, byteOffset, byteLength } = value;
        const whole = byteOffset === 0 && byteLength === buffer.byteLength;
        if (whole && buffer instanceof ArrayBuffer) buffers.push(buffer);
      } else if (Array.isArray(value) && nesting < MAX_NESTING) {
        walk(value, nesting + 1);
      }
    }
  };
  walk(operands, 1);
  return buffers;
}

function byteLengthOf(buffers: readonly ArrayBuffer[]): number {
  return buffers.reduce((sum, { byteLength }) => sum + byteLength, 0);
}

import { PACKING_MESSAGE } from "./listPacking";
import { TOO_MANY_OPERATIONS } from "./operationLimit";
import { packPaths } from "./packedPaths";
import type { OperatorListChunk } from "./workers";

const LIST_REQUEST = "GetOperatorList";

/** What a message says of the stream that it belongs to, in the renderer's codes. */
const STREAM = { cancel: 1, cancelled: 2, closed: 3, piece: 4, failed: 5, pull: 6, started: 8 } as const;

/** What the page and the parsing worker send each other, as far as it matters here. */
export interface ListMessage {
  readonly action?: string;
  readonly data?: { readonly on?: boolean };
  /** Of the two sides. */
  readonly sourceName?: string;
  readonly targetName?: string;
  readonly streamId?: number;
  readonly stream?: number;
  readonly success?: boolean;
  readonly reason?: { readonly message?: string };
  readonly chunk?: Partial<OperatorListChunk> & { readonly lastChunk?: boolean };
}

/** A drawing list that the page asked for and hasn't got whole yet. */
interface ListRequest {
  readonly isPacked: boolean;
  isBegun: boolean;
  /** Whether the renderer waits for the page to take the last piece. */
  isWaiting: boolean;
  /** Held back until then. */
  cancellation: ListMessage | null;
}

export type Post = (message: ListMessage, transfers?: Transferable[]) => void;

/**
 * Stands between the page and the renderer in the parsing worker. It packs the drawing lists that are asked for so, and
 * has a page that the user has passed given up at once: the renderer heeds a cancellation only while it waits for the
 * page, and otherwise parses on to the end, with everything else kept waiting.
 */
export class ListRequests {
  readonly #post: Post;
  readonly #tellRenderer: (message: ListMessage) => void;
  readonly #requests = new Map<string, ListRequest>();
  readonly #told = new WeakSet<ListMessage>();
  #isPacking = false;

  constructor(post: Post, tellRenderer: (message: ListMessage) => void) {
    this.#post = post;
    this.#tellRenderer = tellRenderer;
  }

  /** Takes a message of the page. False when the renderer isn't to hear of it, or only later. */
  hear(message: ListMessage): boolean {
    if (this.#told.has(message)) return true;
    if (message.action === PACKING_MESSAGE) {
      this.#isPacking = message.data?.on === true;
      return false;
    }
    const key = `${message.sourceName} ${message.streamId}`;
    if (message.action === LIST_REQUEST) {
      this.#begin(key, message);
      return false;
    }
    const request = this.#requests.get(key);
    if (request && message.stream === STREAM.pull) request.isWaiting = false;
    return !request || message.stream !== STREAM.cancel || this.#cancel(key, request, message);
  }

  /** Sends the page a message of the renderer. */
  send(message: ListMessage, transfers?: Transferable[]): void {
    const key = `${message?.targetName} ${message?.streamId}`;
    if (message?.stream === STREAM.failed) {
      const isList = this.#requests.delete(key);
      if (message.reason?.message === TOO_MANY_OPERATIONS) {
        this.#endEarly(message, isList);
        return;
      }
    }
    const request = message?.stream === STREAM.piece && this.#requests.get(key);
    if (!request) {
      this.#post(message, transfers);
      return;
    }
    const { fnArray, argsArray, lastChunk } = message.chunk ?? {};
    request.isWaiting = true;
    if (lastChunk || request.cancellation) this.#requests.delete(key);
    if (request.cancellation) this.#tellLater(request.cancellation);
    else if (!request.isPacked || !transfers || !fnArray || !argsArray) this.#post(message, transfers);
    else this.#post(message, packPaths({ fnArray, argsArray }, transfers));
  }

  /** The page shows what there is of a sheet that asks for too much. */
  #endEarly({ sourceName, targetName, streamId }: ListMessage, isList: boolean): void {
    const stream = { sourceName, targetName, streamId };
    if (isList) this.#post({ ...stream, stream: STREAM.piece, chunk: { fnArray: [], argsArray: [], lastChunk: true } });
    this.#post({ ...stream, stream: STREAM.closed });
  }

  #begin(key: string, message: ListMessage): void {
    const request: ListRequest = { isPacked: this.#isPacking, isBegun: false, isWaiting: false, cancellation: null };
    this.#requests.set(key, request);
    this.#tellLater(message, () => {
      request.isBegun = true;
      return this.#requests.has(key);
    });
  }

  #cancel(key: string, request: ListRequest, message: ListMessage): boolean {
    if (request.isBegun && !request.isWaiting) {
      request.cancellation = message;
      return false;
    }
    this.#requests.delete(key);
    if (request.isBegun) return true;
    const { sourceName: targetName, targetName: sourceName, streamId } = message;
    for (const stream of [STREAM.started, STREAM.cancelled]) {
      this.#post({ sourceName, targetName, streamId, stream, success: true });
    }
    return false;
  }

  /** After all that has come meanwhile. */
  #tellLater(message: ListMessage, isWanted = () => true): void {
    setTimeout(() => {
      if (!isWanted()) return;
      this.#told.add(message);
      this.#tellRenderer(message);
    });
  }
}

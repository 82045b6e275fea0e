import { transportOf } from "./innerState";
import { packPaths } from "./packedPaths";
import type { RendererDocument } from "./types";
import type { OperatorListChunk } from "./workers";

const PACKING_MESSAGE = "QuorvelPackPaths";
const LIST_REQUEST = "GetOperatorList";

/** Has the drawing list that an action asks the parsing worker for come with packed paths: see `packPaths`. */
export function withPackedPaths<Result>(document: RendererDocument, action: () => Result): Result {
  const handler = transportOf(document)?.messageHandler;
  handler?.send(PACKING_MESSAGE, { on: true });
  try {
    return action();
  } finally {
    handler?.send(PACKING_MESSAGE, { on: false });
  }
}

/** What the page and the parsing worker send each other, as far as it matters here. */
interface Message {
  readonly action?: string;
  readonly data?: { readonly on?: boolean };
  /** Of the two sides. */
  readonly sourceName?: string;
  readonly targetName?: string;
  readonly streamId?: number;
  readonly chunk?: Partial<OperatorListChunk> & { readonly lastChunk?: boolean };
}

type Post = (message: Message, transfers?: Transferable[]) => void;

/** In the parsing worker: packs the lists that are asked for so. */
export function packListsOnDemand(scope: typeof globalThis): void {
  const packed = new Set<string>();
  let isOn = false;
  scope.addEventListener("message", (event) => {
    const message = event.data as Message | null;
    if (message?.action === PACKING_MESSAGE) {
      isOn = message.data?.on === true;
      event.stopImmediatePropagation(); // the renderer raises an error for messages that it doesn't know
    } else if (isOn && message?.action === LIST_REQUEST) {
      packed.add(`${message.sourceName} ${message.streamId}`);
    }
  });

  const worker = scope as unknown as { postMessage: Post };
  const post = worker.postMessage.bind(scope);
  worker.postMessage = (message, transfers) => {
    const stream = `${message?.targetName} ${message?.streamId}`;
    const { fnArray, argsArray, lastChunk } = message?.chunk ?? {};
    if (!transfers || !fnArray || !argsArray || !packed.has(stream)) {
      post(message, transfers);
      return;
    }
    post(message, packPaths({ fnArray, argsArray }, transfers));
    if (lastChunk) packed.delete(stream);
  };
}

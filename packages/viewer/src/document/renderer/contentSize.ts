import { transportOf } from "./innerState";
import type { ListMessage, Post } from "./listRequests";
import type { RendererDocument } from "./rendererLibrary";

const TOO_LARGE_MESSAGE = "QuorvelTooLarge";

/** Has a document tell once when some of its content is left out because it unpacks to more than memory has room for. */
export function watchContentSize(document: RendererDocument, tell: () => void): void {
  const handler = transportOf(document)?.messageHandler;
  handler?.on(TOO_LARGE_MESSAGE, tell);
  handler?.send(TOO_LARGE_MESSAGE, null);
}

/** In the parsing worker: the documents that asked to be told. */
export class ContentSizeWatchers {
  #waiting: ListMessage[] = [];

  constructor(private readonly post: Post) {}

  /** True for a message that the renderer isn't to hear. */
  hear(message: ListMessage): boolean {
    if (message?.action !== TOO_LARGE_MESSAGE) return false;
    this.#waiting.push(message);
    return true;
  }

  tell(): void {
    for (const { sourceName, targetName } of this.#waiting.splice(0)) {
      this.post({ sourceName: targetName, targetName: sourceName, action: TOO_LARGE_MESSAGE });
    }
  }
}

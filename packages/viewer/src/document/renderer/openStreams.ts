import { transportOf } from "./innerState";
import type { RendererDocument } from "./rendererLibrary";

/**
 * Follows what the document's worker is asked for and gives piece by piece. The function that it returns ends what is still
 * under way once the worker is gone. The renderer lets it wait for ever, and the browser then keeps the whole document.
 */
export function followStreams(document: RendererDocument): () => void {
  const open = new Set<ReadableStreamDefaultReader>();
  const handler = transportOf(document)?.messageHandler;
  const send = handler?.sendWithStream?.bind(handler);
  if (handler && send) {
    handler.sendWithStream = (...request) => {
      const stream = send(...request);
      const getReader = () => {
        const reader = ReadableStream.prototype.getReader.call(stream) as ReadableStreamDefaultReader;
        const forget = () => open.delete(reader);
        open.add(reader);
        reader.closed.then(forget, forget);
        return reader;
      };
      return Object.assign(stream, { getReader });
    };
  }
  return () => {
    for (const reader of open) reader.cancel(new Error("document destroyed")).catch(() => {}); // nobody waits for it
  };
}

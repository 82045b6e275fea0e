import { transportOf } from "./innerState";
import type { RendererDocument } from "./rendererLibrary";

export const PACKING_MESSAGE = "QuorvelPackPaths";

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

import { rendererWorkerOf, replaceWorkerOfTask, type Transport, transportOf } from "./innerState";
import { handOverInSlices } from "./listHandover";
import type { RendererDocument } from "./rendererLibrary";
import type { RendererWorker } from "./workers";

/**
 * Puts a fresh renderer worker in the place of the one that draws the document's pages, and destroys the old one with
 * all it holds. False, with nothing changed, when the document has no such worker, is closing or is still being drawn.
 */
export async function swapRendererWorker(
  document: RendererDocument,
  makeWorker: (oldWorker: RendererWorker) => RendererWorker | null,
): Promise<boolean> {
  const transport = transportOf(document);
  const oldWorker = rendererWorkerOf(document);
  if (!transport || transport.destroyed || !oldWorker) return false;
  try {
    await document.cleanup();
  } catch {
    return false;
  }
  // Nothing may wait between the clean-up and the swap: a font sent meanwhile would reach the old worker only.
  if (transport.destroyed || transport.rendererWorker !== oldWorker || oldWorker.destroyed) return false;
  const newWorker = tryToMake(makeWorker, oldWorker);
  if (!newWorker) return false;
  transport.rendererWorker = newWorker;
  replaceWorkerOfTask(document.loadingTask, oldWorker, newWorker);
  relayFontFallback(newWorker, transport);
  oldWorker.destroy();
  return true;
}

/** A worker like the given one, started from the script that the library's `GlobalWorkerOptions` name now. */
export function newWorkerLike(worker: RendererWorker): RendererWorker | null {
  if (worker.constructor === Object) return null;
  const Kind = worker.constructor as new () => RendererWorker;
  const newWorker = new Kind();
  handOverInSlices(newWorker);
  return newWorker;
}

function tryToMake(
  makeWorker: (oldWorker: RendererWorker) => RendererWorker | null,
  oldWorker: RendererWorker,
): RendererWorker | null {
  try {
    return makeWorker(oldWorker);
  } catch {
    return null;
  }
}

/** Passes on the worker's requests for the data of fonts that the browser refuses, as the renderer does for its own workers. */
function relayFontFallback(worker: RendererWorker, transport: Transport): void {
  worker.promise.then(
    () =>
      worker.messageHandler?.on("FontFallback", (data) =>
        transport.destroyed || !transport.messageHandler
          ? null
          : transport.messageHandler.sendWithPromise("FontFallback", data),
      ),
    () => {
      if (!worker.destroyed) worker.destroy();
    },
  );
}

import { PARSING_WORKER_SCRIPT } from "../renderer/library";
import type { MainWorker, RendererLibrary } from "../renderer/types";

type Library = Pick<RendererLibrary, "PDFWorker">;

let spare: MainWorker | null = null;

/**
 * Starts the page's first worker, which takes longer than the renderer's own code to be there. The answer makes it the
 * spare one as soon as it is ready.
 */
export function startFirstWorker(): (library: Library) => Promise<void> {
  const port = new Worker(PARSING_WORKER_SCRIPT, { type: "module" });
  const isReady = new Promise<boolean>((resolve) => {
    port.addEventListener("message", () => resolve(true), { once: true });
    port.addEventListener("error", () => resolve(false), { once: true });
  });
  return async (library) => {
    if (await isReady) spare = workerOn(port, library); // otherwise the renderer tries it again, and tells what is wrong
  };
}

/** The renderer ends only workers that it has started itself. */
function workerOn(port: Worker, { PDFWorker }: Library): MainWorker {
  const worker = new PDFWorker({ port });
  const destroy = worker.destroy.bind(worker);
  worker.destroy = () => {
    destroy();
    port.terminate();
  };
  return worker;
}

/** Starts a worker ahead of the next drawing, unless one waits already. */
export function useSharedPdfWorker({ PDFWorker }: Library): void {
  if ((spare && !spare.destroyed) || typeof Worker === "undefined") return;
  try {
    spare = new PDFWorker();
    // It fails when it is destroyed before it has started, and whoever destroyed it knows.
    spare.promise.catch(() => {});
  } catch {
    spare = null;
  }
}

/** The worker made ahead, for the caller to own from now on. */
export function takeSpareWorker(): MainWorker | null {
  const taken = spare;
  spare = null;
  return taken?.destroyed ? null : taken;
}

import { PARSING_WORKER_SCRIPT } from "../renderer/loadRenderer";
import type { MainWorker, RendererLibrary } from "../renderer/rendererLibrary";

type Library = Pick<RendererLibrary, "PDFWorker">;

let spare: MainWorker | null = null;

/**
 * Starts the page's first worker, which takes longer than the renderer's own code to be there. The answer makes it the
 * spare one. It tells whether the worker has started: if not, the renderer tries it again, and tells what is wrong.
 */
export function startFirstWorker(): (library: Library) => Promise<boolean> {
  const port = new Worker(PARSING_WORKER_SCRIPT, { type: "module" });
  const hasStarted = holdUntilStarted(port);
  return async (library) => {
    const worker = workerOn(port, library);
    spare = worker;
    if (await hasStarted) return true;
    if (spare === worker) spare = null;
    return false;
  };
}

/** Keeps what a worker is sent until it runs: it would lose it. */
function holdUntilStarted(port: Worker): Promise<boolean> {
  const post = port.postMessage.bind(port) as (...message: unknown[]) => void;
  let held: unknown[][] | null = [];
  port.postMessage = (...message: unknown[]) => {
    if (held) held.push(message);
    else post(...message);
  };
  return new Promise((resolve) => {
    port.addEventListener("error", () => resolve(false), { once: true });
    port.addEventListener("message", ({ isTrusted }) => {
      if (!held || !isTrusted) return; // `answerAhead` speaks for it meanwhile
      for (const message of held) post(...message);
      held = null;
      resolve(true);
    });
  });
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

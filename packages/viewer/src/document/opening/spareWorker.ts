import type { MainWorker, RendererLibrary } from "../renderer/types";

let spare: MainWorker | null = null;

/** Starts a worker ahead of the next drawing, unless one waits already. */
export function useSharedPdfWorker({ PDFWorker }: Pick<RendererLibrary, "PDFWorker">): void {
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

import { useSharedPdfWorker } from "@quorvel/viewer/document/opening";
import { loadRenderer } from "@quorvel/viewer/document/renderer";

/** Has a worker ready for the next drawing, which would have to wait for it. */
export async function startSpareWorker(): Promise<void> {
  // biome-ignore lint/correctness/useHookAtTopLevel: a function of the document layer, no hook
  useSharedPdfWorker(await loadRenderer());
}

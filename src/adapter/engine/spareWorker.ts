import { useSharedPdfWorker } from "@quorvel/viewer/document/opening/spareWorker";
import { loadRenderer } from "@quorvel/viewer/document/renderer/loadRenderer";

/** Has a worker ready for the next drawing, which would have to wait for it. */
export async function startSpareWorker(): Promise<void> {
  // biome-ignore lint/correctness/useHookAtTopLevel: a function of the document layer, no hook
  useSharedPdfWorker(await loadRenderer());
}

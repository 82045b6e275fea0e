import { nextFrame } from "../../layers/page-overlays/moments";
import type { PdfViewerState } from "./pdfViewerState";

/** Puts work off to the next frame. */
export function scheduleFrame({ options }: Pick<PdfViewerState, "options">, work: () => void): void {
  if (options.scheduleFrame) options.scheduleFrame(work);
  else nextFrame(work);
}

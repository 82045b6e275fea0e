import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import type { KeptView } from "@quorvel/viewer/viewer/pdf-viewer/keptView";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer/pdfViewer";
import { engineHandles } from "../menu-actions/selectedText";

/** The panels come or go first, and change the room for the drawing. */
const PANELS_MS = 120;

/** How a drawing stood before a mode changed that. */
export interface ViewBefore {
  readonly drawing: Drawing;
  readonly view: KeptView | null;
}

export function viewNow(drawing: Drawing): ViewBefore {
  return { drawing, view: engineHandles()?.viewer.view ?? null };
}

/** Has `show` bring back the view before, if the drawing is still in front then. How it was turned since stays. */
export function restoreView(
  { drawing, view }: ViewBefore,
  show: (viewer: PdfViewer, before: KeptView) => void = (viewer, before) => viewer.showView(before),
): void {
  const viewer = frontDrawing() === drawing ? engineHandles()?.viewer : null;
  if (view && viewer) show(viewer, { ...view, rotation: viewer.rotation });
}

/** Whether both show the drawing equally large, wherever they are. */
export function isSameZoom(a: KeptView, b: KeptView): boolean {
  return a.fit === b.fit && (a.fit !== null || a.zoom === b.zoom);
}

export function afterPanels(work: () => void): void {
  setTimeout(work, PANELS_MS);
}

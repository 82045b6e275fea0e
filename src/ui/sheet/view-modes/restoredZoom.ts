import { appStore } from "@app/state/app-store";
import { type Drawing, frontDrawing } from "@app/state/drawing";
import { callEngine, type MarkupAdapter } from "@app/state/engine-access";

/** The panels come or go first, and change the room for the drawing. */
const PANELS_MS = 120;

/** How a drawing stood before a mode changed that. */
export interface ZoomBefore {
  readonly drawing: Drawing;
  readonly zoom: number;
}

export function zoomNow(drawing: Drawing): ZoomBefore {
  return { drawing, zoom: appStore.get().zoom };
}

export function restoreZoom({ drawing, zoom }: ZoomBefore): void {
  afterPanels("Zoom", drawing, (adapter) => adapter.setZoom(zoom));
}

/** Changes the view once the window has its new shape, if the drawing is still in front then. */
export function afterPanels(label: string, drawing: Drawing, change: (adapter: MarkupAdapter) => void): void {
  setTimeout(() => frontDrawing() === drawing && callEngine(label, change), PANELS_MS);
}

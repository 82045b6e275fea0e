import { Store } from "./store";

/** Whether a drawing opens that will get a tab. The bars make room for it at once, so that its sheet doesn't move then. */
export const newDrawing = new Store({ isOpening: false });

/** So long the drawing in front stays there while the next one is opened and drawn. Whoever waits longer is told what for. */
export const MOST_BEHIND_MS = 800;

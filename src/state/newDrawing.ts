import { Store } from "./store";

/** Whether a drawing opens that will get a tab. The bars make room for it at once, so that its sheet doesn't move then. */
export const newDrawing = new Store({ isOpening: false });

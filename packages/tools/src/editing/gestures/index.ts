export type { EditGesture } from "./editGesture";
export { dragHandle } from "./handleGesture";
export { beginMove, nudgeMarkups } from "./moveGesture";
export { resizeBoxFromHandle } from "./resizeBox";
export type { GestureModifiers, GestureOptions, MoveOptions, OverPage } from "./types";

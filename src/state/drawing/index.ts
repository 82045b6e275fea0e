export * from "./changes";
export * from "./drawing";
export { assertInFront, type FrontChange, frontDrawing, onFrontChange, onOtherDrawing, setFrontDrawing } from "./front";
export type { SavePicture } from "./savePicture";
export { inTurn, type Turn } from "./turns";

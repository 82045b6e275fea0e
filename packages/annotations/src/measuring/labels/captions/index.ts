// Captions are drawn with their lines, so they stand beside the drawing lists.
export * from "../../../drawing/captions";

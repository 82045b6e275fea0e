export { actualTextHex } from "./actualText";
export { type AppearanceOptions, appearanceStream } from "./appearanceStream";
export { type BidiPiece, bidiPieces, type SpanPiece, visualSpanRuns } from "./bidiPieces";
export { type MarkupFaceRun, splitByFace } from "./faceRuns";
export { pathOperators, strokeState } from "./operators";
export { showTextOperators, standardStringText } from "./showText";
export { standard14Name } from "./standardFonts";
export type * from "./types";

export { type BaseEncoding, namesOfCode, windowsCharacter } from "./encodings";
export { type FontFile, ownGlyphNames, readFontProgram } from "./fontFiles";
export { type FontLimits, type GlyphProgram, MAX_FONT_BYTES } from "./glyphProgram";
export type { TrueTypeGlyphs } from "./trueType";
export { isStrictType1, joinSegments, type Type1Segment, type1Segments } from "./type1";

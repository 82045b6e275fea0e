import { splitCharCodes } from "./cmaps";
import type { FontInfo } from "./fontInfo";

/** Stands in for a font that is missing or can't be read. */
export const FALLBACK_FONT: FontInfo = {
  subtype: "Type1",
  baseFont: "",
  vertical: false,
  glyphScale: 0.001,
  fontMatrix: null,
  ascent: 0.8,
  descent: -0.2,
  standard: false,
  codes: (bytes) => splitCharCodes(bytes, []),
  width: () => 0.5,
  unicode: (code) => (code >= 32 && code <= 126 ? String.fromCharCode(code) : null),
  encode: () => null,
};

import { dictEntry, numberEntry, numbersEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { isMatrix } from "@quorvel/core/geometry/matrix";
import type { PDFDict } from "@quorvel/pdf/library/pdfLibrary";
import { arrayEntry } from "../../frame/dictionaryEntries";
import { lookupEntry, resolvedNumbers } from "../../frame/resolvedValues";
import { splitCharCodes } from "./cmaps";
import type { FontInfo } from "./fontInfo";
import { descriptorMetrics, type FontSource, hasFontFile } from "./fontSource";
import { glyphNamesOf, glyphNameText, standardFontFor, standardMetrics } from "./glyphNames";

/** The unit that fonts are drawn in, apart from those whose glyphs are content streams. */
const THOUSANDTH = 0.001;

/** Where the standard metrics don't tell. */
const STANDARD_ASCENT = 718;
const STANDARD_DESCENT = -207;

const CODES = 256;

/** A font whose codes are single bytes. */
export function simpleFont({ document, font, subtype, baseFont, toUnicode }: FontSource): FontInfo {
  const descriptor = dictEntry(font, "FontDescriptor");
  const matrix = subtype === "Type3" ? numbersEntry(font, "FontMatrix", 6) : null;
  const fontMatrix = isMatrix(matrix) ? matrix : null;
  const glyphScale = fontMatrix?.[0] ?? THOUSANDTH;
  const heightScale = fontMatrix ? Math.abs(fontMatrix[3]) : THOUSANDTH;
  const standard = hasFontFile(descriptor) || subtype === "Type3" ? null : standardFontFor(baseFont);
  const metrics = standard === null ? null : standardMetrics(standard).font;
  const described = descriptorMetrics(descriptor, heightScale);
  const names = glyphNamesOf(document, font, standard);
  const widths = resolvedNumbers(document, arrayEntry(font, "Widths") ?? undefined);
  const firstCode = numberEntry(font, "FirstChar") ?? 0;

  const standardWidth = (code: number) => metrics?.getWidthOfGlyph(names.get(code) ?? "") ?? null;
  const width = (code: number) => {
    const own = widths[code - firstCode];
    if (own !== undefined) return own * glyphScale;
    const known = standardWidth(code);
    return known === null ? (described?.missing ?? 0) * glyphScale : known * THOUSANDTH;
  };
  const unicode = (code: number) => toUnicode?.unicode.get(code) ?? glyphNameText(names.get(code) ?? "");
  // Such fonts may tell widths and texts of letters that were left out of the file.
  const drawn = subtype === "Type3" ? dictEntry(font, "CharProcs") : null;
  const isLeftOut = (code: number) => drawn !== null && lookupEntry(drawn, names.get(code) ?? "") === undefined;
  const shows = (code: number, text: string) => {
    if (isLeftOut(code)) return false;
    return widths[code - firstCode] === undefined ? standardWidth(code) !== null : width(code) > 0 || text === " ";
  };

  let codes: ReadonlyMap<string, number> | undefined;
  return {
    subtype,
    baseFont,
    vertical: false,
    glyphScale,
    fontMatrix,
    ...(fontMatrix && { letterSize: drawnSize(drawnHeights(font, heightScale), widths, glyphScale) }),
    ...(fontMatrix
      ? drawnHeights(font, heightScale)
      : (described ?? {
          ascent: metrics ? (metrics.Ascender || STANDARD_ASCENT) * THOUSANDTH : 0.8,
          descent: metrics ? (metrics.Descender || STANDARD_DESCENT) * THOUSANDTH : -0.2,
        })),
    standard: standard !== null,
    codes: (bytes) => splitCharCodes(bytes, []),
    width,
    unicode,
    encode(text) {
      codes ??= codesByText(unicode, shows);
      const written = Array.from(text, (character) => codes?.get(character));
      return written.every((code) => code !== undefined) ? Uint8Array.from(written) : null;
    },
  };
}

/** The lowest code of each text that the font can show. */
function codesByText(
  unicode: (code: number) => string | null,
  shows: (code: number, text: string) => boolean,
): ReadonlyMap<string, number> {
  const codes = new Map<string, number>();
  for (let code = 0; code < CODES; code++) {
    const text = unicode(code);
    if (text !== null && !codes.has(text) && shows(code, text)) codes.set(text, code);
  }
  return codes;
}

/** The heights of a font whose glyphs are content streams. */
function drawnHeights(font: PDFDict, scale: number): { ascent: number; descent: number } {
  const [, y1 = 0, , y2 = 0] = numbersEntry(font, "FontBBox", 4) ?? [];
  return y1 === y2
    ? { ascent: 1, descent: 0 }
    : { ascent: Math.max(y1, y2) * scale, descent: Math.min(y1, y2) * scale };
}

/** Letters of a usual font are about half as wide as its size, and reach from its bottom to its top. */
const USUAL_WIDTH = 0.5;
const LEAST_USUAL = 0.5;
const MOST_USUAL = 2;

/** 1 for a font that is near the usual measure. */
function drawnSize(
  { ascent, descent }: { ascent: number; descent: number },
  widths: readonly number[],
  scale: number,
): number {
  const drawn = widths.filter((width) => width !== 0).sort((a, b) => a - b);
  const width = Math.abs((drawn[Math.floor(drawn.length / 2)] ?? USUAL_WIDTH / scale) * scale);
  const isUsual = (size: number) => size >= LEAST_USUAL && size <= MOST_USUAL;
  // Some files state no box, or one that has nothing to do with their letters.
  const [byHeight, byWidth] = [ascent - descent, width / USUAL_WIDTH];
  if (isUsual(byWidth)) return 1;
  return isUsual(byHeight / byWidth) ? byHeight : byWidth;
}

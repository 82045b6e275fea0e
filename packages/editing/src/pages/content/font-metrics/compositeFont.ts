/*
 * Builds the `FontInfo` of a composite font from its dictionary, its CMap and its first descendant
 * font. A code leads through the CMap to a CID, and the CID to a width and, in vertical writing,
 * to a position. Text takes another way: from the font's own map first, then from the CMap. Codes
 * of Unicode CMaps are text already and skip the CIDs. The closures share one cache of CIDs and
 * one list of codespaces, by which strings are cut and new ones written.
 */
import { dictEntry, nameEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { CMapUnicodeTable, Codespace } from "@quorvel/fonts/pdf-fonts/cmaps/unicodeTable";
import { PDFDict } from "@quorvel/pdf/library/pdfLibrary";
import { lookupEntry, resolvedItems, resolveStream } from "../../frame/resolvedValues";
import { cidHeights, cidWidths } from "./cidWidths";
import { cidForCode, cjkOrderingForCMap, cjkOrderingOf, documentCMap, isUnicodeCMap, splitCharCodes } from "./cmaps";
import type { FontInfo, VerticalMetrics } from "./fontInfo";
import { descriptorMetrics, embeddedCMap, type FontSource, hasFontFile } from "./fontSource";

/**
 * Taken when neither CMap brings codespaces, as with Identity-H. It also keeps the list from being
 * empty, which `codeLength` relies on.
 */
const TWO_BYTES: readonly Codespace[] = [{ bytes: 2, low: 0, high: 0xffff }];

/** Of the fonts that stand in for Asian ones that aren't in the file. */
const CJK_HEIGHTS = { ascent: 1.16, descent: -0.288 };
/**
 * Reached only without a descriptor, in a font that nothing marks as Asian.
 */
const USUAL_HEIGHTS = { ascent: 0.88, descent: -0.12 };

/** Half the font size, which letters have in fonts whose CMap tells no CIDs. */
const HALF_WIDTH = 500;

/** Letters that are written from right to left, and their shaped forms. */
const RIGHT_TO_LEFT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufeff]/;

/** A font whose codes lead through a CMap to the glyphs of another font. */
export function compositeFont(source: FontSource): FontInfo {
  const { document, font, subtype, baseFont, toUnicode } = source;
  const cmapName = nameEntry(font, "Encoding");
  const isUnicode = cmapName !== null && isUnicodeCMap(cmapName);
  const embedded = embeddedCMap(document, font, "Encoding");
  // Looked up once, here: a CMap that is registered later has no effect until the font is read
  // again.
  const fetched = cmapName === null || isUnicode ? null : documentCMap(document, cmapName);
  // An embedded CMap without codespaces gives an empty list, not null, which is why the next step
  // asks for the length.
  const stored = embedded?.codespaces ?? fetched?.codespaces ?? [];
  const codespaces = stored.length > 0 ? stored : TWO_BYTES;
  const program = resolveStream(document, lookupEntry(font, "Encoding"));
  const vertical = cmapName?.endsWith("-V") || (program !== undefined && numberEntry(program.dict, "WMode") === 1);

  const [first] = resolvedItems(document, lookupEntry(font, "DescendantFonts"));
  // An empty dictionary lets a font without a readable descendant go on with default widths and
  // heights.
  const descendant = first instanceof PDFDict ? first : document.context.obj({});
  const descriptor = dictEntry(descendant, "FontDescriptor");
  const widths = cidWidths(document, descendant);
  const cids = new Map<number, number | undefined>();
  // Some programs write the numbers of the glyphs as if they were letters.
  const misnamed = embedded && embedded.cids.size + embedded.cidRanges.length === 0 ? embedded.unicode : null;
  // A fetched CMap decides alone and may know no CID. Otherwise a misnamed glyph number goes
  // first: text U+0003 for code 0x41 means CID 3. The cache is asked with `has`, since undefined
  // is a result too.
  const cidOf = (code: number) => {
    const named = misnamed?.get(code)?.charCodeAt(0);
    if (!cids.has(code)) cids.set(code, fetched ? fetched.cids.get(code) : (named ?? cidForCode(embedded, code)));
    return cids.get(code);
  };
  // Codes of a Unicode CMap are no CIDs, so the descendant's own widths can't be looked up by
  // them.
  const width = (code: number) => {
    if (isUnicode) return (code < 128 ? HALF_WIDTH : widths.usual) / 1000;
    // -1 stands for "no CID". With a fetched CMap, a code below 256 without a width of its own
    // then gets 500 / 1000 = 0.5.
    const own = widths.own.get(cidOf(code) ?? -1);
    return (own ?? (fetched && code < 256 ? HALF_WIDTH : widths.usual)) / 1000;
  };
  const unicode = (code: number) =>
    toUnicode?.unicode.get(code) ?? (isUnicode ? String.fromCharCode(code) : (fetched?.unicode.get(code) ?? null));

  // Any one sign is enough: the kind of CMap, its name, or the character collection of the
  // descendant.
  const isCjk = isUnicode || fetched || cjkOrderingForCMap(cmapName ?? "") || cjkOrderingOf(descendant);
  const { ascent, descent } =
    isCjk && !hasFontFile(descriptor) ? CJK_HEIGHTS : (descriptorMetrics(descriptor, 0.001) ?? USUAL_HEIGHTS);
  const encode = encoderOf(source, { isUnicode, fetched, codespaces });
  return {
    subtype,
    baseFont,
    vertical: Boolean(vertical),
    glyphScale: 0.001,
    fontMatrix: null,
    ascent,
    descent,
    standard: false,
    codes: (bytes) => splitCharCodes(bytes, codespaces),
    width,
    unicode,
    encode,
    ...(vertical && { verticalMetrics: verticalMetricsOf(source, descendant, cidOf, width) }),
  };
}

/**
 * Glyphs without an entry of their own hang from the middle of their width: at width 1, `vx` is
 * 0.5. `width` already gives shares of the font size, so it isn't divided by 1000 again.
 */
function verticalMetricsOf(
  { document }: FontSource,
  descendant: PDFDict,
  cidOf: (code: number) => number | undefined,
  width: (code: number) => number,
): (code: number) => VerticalMetrics {
  const heights = cidHeights(document, descendant);
  return (code) => {
    const own = heights.own.get(cidOf(code) ?? -1);
    if (own) return { w1: own.w1 / 1000, vx: own.vx / 1000, vy: own.vy / 1000 };
    return { w1: heights.w1 / 1000, vx: width(code) / 2, vy: heights.vy / 1000 };
  };
}

interface Encoding {
  /** Codes are UTF-16. */
  readonly isUnicode: boolean;
  readonly fetched: CMapUnicodeTable | null;
  readonly codespaces: readonly Codespace[];
}

/**
 * Turns the map from codes to text around. The reverse map is built at the first call and kept, so
 * fonts that are merely read don't pay for it.
 */
function encoderOf({ toUnicode }: FontSource, { isUnicode, fetched, codespaces }: Encoding): FontInfo["encode"] {
  if (isUnicode) return utf16Bytes;
  const texts = fetched?.unicode ?? toUnicode?.unicode;
  let codes: ReadonlyMap<string, number> | undefined;
  return (text) => {
    if (!texts || (fetched && hasControls(text))) return null;
    codes ??= firstCodes(texts);
    const bytes: number[] = [];
    // Goes character by character, so a code that stands for several letters, such as a ligature,
    // is not used. One character without a code makes the whole text fail.
    for (const character of text) {
      const code = codes.get(character);
      if (code === undefined) return null;
      const length = codeLength(code, codespaces);
      // Highest byte first: 0x8140 with length 2 gives 0x81, 0x40. Division replaces shifts
      // because codes of four bytes can exceed the signed 32 bits that shifts work on.
      for (let place = length - 1; place >= 0; place--) bytes.push(Math.floor(code / 256 ** place) % 256);
    }
    return Uint8Array.from(bytes);
  };
}

/** Codes of one font may differ in length. */
function codeLength(code: number, codespaces: readonly Codespace[]): number {
  // The shortest fitting length wins: with 00–7F and C280–DFBF, 0x41 takes one byte and 0xC3A9
  // two. A code that fits nowhere takes the length of the first codespace.
  const fitting = codespaces.filter(({ low, high }) => low <= code && code <= high);
  return fitting.length > 0 ? Math.min(...fitting.map(({ bytes }) => bytes)) : codespaces[0].bytes;
}

/**
 * Where several codes show the same text, the one that comes first in the map is kept.
 */
function firstCodes(texts: ReadonlyMap<number, string>): ReadonlyMap<string, number> {
  const codes = new Map<string, number>();
  for (const [code, text] of texts) if (!codes.has(text)) codes.set(text, code);
  return codes;
}

function utf16Bytes(text: string): Uint8Array | null {
  // Surrogates are refused because what follows writes one unit of two bytes per character.
  if (hasControls(text) || /[\ud800-\udfff]/.test(text) || RIGHT_TO_LEFT.test(text)) return null;
  return Uint8Array.from(
    [...text].flatMap((character) => [character.charCodeAt(0) >> 8, character.charCodeAt(0) & 255]),
  );
}

/**
 * Compares by UTF-16 unit, so this finds U+0000 to U+001F. An empty text has none.
 */
function hasControls(text: string): boolean {
  return Array.from(text).some((character) => character < " ");
}

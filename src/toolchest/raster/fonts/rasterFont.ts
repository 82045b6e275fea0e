/*
 * Turns a PDF font dictionary into the functions that text drawing needs: code to glyph, width and
 * outline. `fontForResource` reads each dictionary once per context and picks the composite or the
 * simple path; both find a font program, choose a mapping for its kind and meet in `fontOf`.
 * Simple fonts without an embedded program fall back on a standard one. Outlines become polygons
 * only when `glyphPolygons` is first asked for a glyph, and are then kept with the font.
 */
import { type Cubic, cubicAt } from "@quorvel/annotations/geometry/paths/path";
import type { Point } from "@quorvel/core/geometry/geometry";
import { type BaseEncoding, namesOfCode, windowsCharacter } from "@quorvel/fonts/programs/glyph-programs/encodings";
import { type FontFile, readFontProgram } from "@quorvel/fonts/programs/glyph-programs/fontFiles";
import type { GlyphProgram } from "@quorvel/fonts/programs/glyph-programs/glyphProgram";
import type { TrueTypeGlyphs } from "@quorvel/fonts/programs/glyph-programs/trueType";
import { entryList, entryName, entryNumber, type MarkupDictionary } from "../../btx/dictionary/markupDictionary";
import type { MarkupDictValue } from "../../btx/dictionary/markupDictValue";
import type { RasterContext } from "../content/context";
import type { RasterFont } from "../content/readParts";
import { type StandardFontKey, standardFontKey, standardFontProgram } from "./standardFonts";
import { SYMBOL_CODES } from "./symbolCodes";

const MAX_FONTS = 16;
/**
 * Counts the numbers in the list as well as the names.
 */
const MAX_DIFFERENCES = 1024;
/**
 * In characters of the outline's text, not in points.
 */
const MAX_OUTLINE = 200_000;
/** Into how many lines a curve of a glyph is cut. */
const CURVE_PARTS = 6;
/** Where fonts of symbols keep the characters that have codes but no meaning. */
const PRIVATE_AREA = 0xf000;

/** Null for a font that can't be drawn, and for those past the sixteenth of a picture. */
export function fontForResource(context: RasterContext, dictionary: MarkupDictionary): RasterFont | null {
  // The key is the dictionary object itself, so an equal copy would be read again. A stored null
  // means that reading failed before, while undefined means not tried yet.
  const known = context.fonts.get(dictionary);
  if (known !== undefined) return known;
  if (context.fonts.size >= MAX_FONTS) return null;
  const font = tryReadFont(context, dictionary);
  // Fonts that failed are stored too, so they aren't read again but do count towards the limit.
  context.fonts.set(dictionary, font);
  return font;
}

function tryReadFont(context: RasterContext, dictionary: MarkupDictionary): RasterFont | null {
  try {
    return entryName(dictionary.get("Subtype")) === "Type0"
      ? compositeFont(context, dictionary)
      : simpleFont(context, dictionary);
  } catch {
    return null; // a damaged font draws no text
  }
}

function fontFile(context: RasterContext, dictionary: MarkupDictionary, key: string): Uint8Array | null {
  const descriptor = context.object(dictionary.get("FontDescriptor"))?.dictionary;
  return context.object(descriptor?.get(key))?.body ?? null;
}

function compositeFont(context: RasterContext, dictionary: MarkupDictionary): RasterFont | null {
  const descendants = dictionary.get("DescendantFonts");
  // Where the list gives no first item, the entry itself is tried as the descendant.
  const descendant = context.object(context.list(descendants)[0] ?? descendants)?.dictionary;
  if (!descendant) return null;
  const trueType = fontFile(context, descendant, "FontFile2");
  if (trueType) {
    const file = readFontProgram(trueType);
    // The mapping below needs a TrueType program's glyph count, so any other kind under this key
    // is refused.
    if (file.kind !== "ttf") return null;
    const { numGlyphs } = file.program;
    const glyphOf = glyphsOfCids(context, descendant);
    // Glyph numbers past the end of the font become 0, which isn't drawn.
    return fontOf(file, (code) => (glyphOf(code) < numGlyphs ? glyphOf(code) : 0), null, true);
  }
  const bytes = fontFile(context, descendant, "FontFile3");
  // With these two encodings a two-byte code is itself the CID, which is why it can go to
  // `glyphByCid` unchanged.
  const isIdentity = /^Identity-[HV]$/.test(entryName(dictionary.get("Encoding")) ?? "");
  const file = bytes && isIdentity ? readFontProgram(bytes) : null;
  if (file?.kind !== "glyphs") return null;
  // A program that can't look up CIDs gives 0 for every code.
  return fontOf(file, (code) => file.program.glyphByCid?.(code) ?? 0, null, true);
}

/** A glyph has the number of its CID unless the font lists them. */
function glyphsOfCids(context: RasterContext, descendant: MarkupDictionary): (cid: number) => number {
  const list = context.object(descendant.get("CIDToGIDMap"))?.body;
  // Two bytes for each CID, the high one first: CID 3 reads bytes 6 and 7, so 1 and 4 give glyph
  // 260. A CID past the end gives 0.
  return list ? (cid) => (list[2 * cid] ?? 0) * 256 + (list[2 * cid + 1] ?? 0) : (cid) => cid;
}

function simpleFont(context: RasterContext, dictionary: MarkupDictionary): RasterFont | null {
  const embedded = ["FontFile2", "FontFile", "FontFile3"].map((key) => fontFile(context, dictionary, key));
  // The first program present wins. If it is damaged, the error ends the reading of this font, and
  // no standard font takes its place.
  const bytes = embedded.find((file) => file !== null);
  // Stays null for an embedded font, which keeps the symbol tables in `namedGlyphs` to the
  // standard fonts.
  const key = bytes ? null : standardFontKey(entryName(dictionary.get("BaseFont")) ?? "");
  const file = bytes ? readFontProgram(bytes) : key && standardFontProgram(key);
  if (!file) return null;
  const glyph =
    file.kind === "ttf" ? trueTypeGlyphs(file.program) : namedGlyphs(context, dictionary, file.program, key);
  return fontOf(file, glyph, statedWidths(context, dictionary), false);
}

function fontOf(
  file: FontFile,
  glyph: RasterFont["glyph"],
  statedWidth: ((code: number) => number | null) | null,
  type0: boolean,
): RasterFont {
  const { program } = file;
  return {
    ...{ type0, glyph, outline: (id) => program.outline(id), polygons: new Map() },
    // A stated width of 0 is kept, since only null falls through to the program's advance.
    // Composite fonts pass no stated widths and so always use the program's.
    width: (code, id) => statedWidth?.(code) ?? (id === 0 ? 0 : program.advance(id)),
  };
}

function statedWidths(context: RasterContext, dictionary: MarkupDictionary): (code: number) => number | null {
  const widths = context.list(dictionary.get("Widths"));
  const first = entryNumber(dictionary.get("FirstChar")) ?? 0;
  // With FirstChar 66 and Widths [123], code 66 reads index 0 and gives 123; codes 65 and 67 fall
  // outside the list and give null.
  return (code) => entryNumber(widths[code - first]);
}

/**
 * Each lookup gives 0 for no glyph, so the next is tried: first the Windows character, then the
 * private area (0x41 becomes 0xf041), last the font's own table.
 */
function trueTypeGlyphs(program: TrueTypeGlyphs): RasterFont["glyph"] {
  return (code) =>
    program.glyphFor(windowsCharacter(code)) ||
    program.glyphFor(PRIVATE_AREA + code) ||
    program.glyphByBuiltinCode(code);
}

const BASE_ENCODINGS: readonly BaseEncoding[] = ["WinAnsiEncoding", "MacRomanEncoding", "StandardEncoding"];

function namedGlyphs(
  context: RasterContext,
  dictionary: MarkupDictionary,
  program: GlyphProgram,
  key: StandardFontKey | null,
): RasterFont["glyph"] {
  const encoding = dictionary.get("Encoding");
  // A name can be that of an encoding or of the resource that holds one.
  const isNamed = BASE_ENCODINGS.some((name) => name === entryName(encoding));
  // Left undefined for a known encoding name, so that the name isn't looked up as a resource.
  const own = isNamed ? undefined : context.object(encoding)?.dictionary;
  const baseName = entryName(own ? own.get("BaseEncoding") : encoding);
  const base = BASE_ENCODINGS.find((name) => name === baseName) ?? null;
  const differences = differencesIn(own?.get("Differences"));
  const symbolCodes = key === "symbol" || key === "dingbats" ? SYMBOL_CODES[key] : null;
  return (code) => {
    const changed = differences.get(code);
    // A changed code never falls back: if the font lacks the name, the glyph is 0.
    if (changed !== undefined) return program.glyphByName(changed);
    if (symbolCodes) return program.glyphByName(symbolCodes.get(code) ?? "");
    const named = () => firstGlyph(program, namesOfCode(code, base));
    // A base encoding goes before the font's built-in codes. Without one, the built-in codes come
    // first and names are the last resort.
    return (base && named()) || program.glyphByBuiltinCode(code) || named();
  };
}

/**
 * A code can have several names; the first that the font knows decides.
 */
function firstGlyph(program: GlyphProgram, names: readonly string[]): number {
  return names.map((name) => program.glyphByName(name)).find((glyph) => glyph > 0) ?? 0;
}

/** A number tells the code of the name after it; further names go on from there. */
function differencesIn(value: MarkupDictValue | undefined): ReadonlyMap<number, string> {
  const names = new Map<number, string>();
  let code = 0;
  for (const item of (entryList(value) ?? []).slice(0, MAX_DIFFERENCES)) {
    // For [65/B/nothing], 65 sets the code, B takes 65 and nothing takes 66. An item that is
    // neither number nor name still uses up a code, with an empty name.
    if (typeof item === "number") code = item;
    else names.set(code++, entryName(item) ?? "");
  }
  return names;
}

/** The outline of a glyph in thousandths of the font size. */
export function glyphPolygons(font: RasterFont, glyph: number): readonly Point[][] {
  const known = font.polygons.get(glyph);
  if (known) return known;
  const outline = font.outline(glyph);
  // A glyph with too long an outline gets no polygons, so it stays blank while its width still
  // counts.
  const polygons = outline.length > MAX_OUTLINE ? [] : polygonsIn(outline);
  font.polygons.set(glyph, polygons);
  return polygons;
}

/**
 * Operands come before their operator, so numbers gather until a letter uses them: "20 0 m 20 200
 * l" gives one polygon of two points. Lines and curves before the first move are ignored.
 */
function polygonsIn(outline: string): Point[][] {
  const polygons: Point[][] = [];
  let numbers: number[] = [];
  for (const token of outline.split(/\s+/)) {
    const polygon = polygons.at(-1);
    const last = polygon?.at(-1);
    if (token === "m") polygons.push([{ x: numbers[0], y: numbers[1] }]);
    else if (token === "l") polygon?.push({ x: numbers[0], y: numbers[1] });
    else if (token === "c" && last) polygon!.push(...curvePoints(last, numbers, CURVE_PARTS));
    else if (token !== "h") {
      // Skips the reset below, which would lose the operands gathered so far.
      numbers.push(Number(token));
      continue;
    }
    // Also runs after "h", which adds no point because users of the polygons treat them as closed.
    numbers = [];
  }
  return polygons;
}

/** Points along a curve, without its start. `numbers` are both control points and the end. */
export function curvePoints(from: Point, numbers: readonly number[], parts: number): Point[] {
  const [x1, y1, x2, y2, x3, y3] = numbers;
  const curve: Cubic = [from, { x: x1, y: y1 }, { x: x2, y: y2 }, { x: x3, y: y3 }];
  // For six parts the steps are 1/6, 2/6 and so on up to 1. The start is left out because the
  // polygon already ends with it.
  return Array.from({ length: parts }, (_, i) => cubicAt(curve, (i + 1) / parts));
}

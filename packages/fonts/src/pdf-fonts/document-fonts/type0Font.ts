/*
 * Reads composite fonts, whose codes lead through a CMap to CIDs and from there to widths. The
 * encoding is settled first, then the CIDFont, then the code of each character, and last the
 * measures of those codes. Characters come from `ToUnicode` if it gives any, else from the
 * encoding itself where its codes are characters, else from a search of the font program.
 * Measuring also removes characters from the shared `codes` map, so the map is final only after
 * that step.
 */
import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import {
  isNameValue,
  isRefValue,
  type PdfDict,
  type PdfRef,
  type PdfValue,
} from "@quorvel/pdf/objects/syntax/pdfValue";
import type { CidCMap } from "../cmaps/cidCMap";
import { predefinedCMap } from "../cmaps/cmapFiles";
import { readEmbeddedCMap } from "../cmaps/embeddedCMap";
import { parseToUnicode } from "../cmaps/toUnicode";
import { type DocumentFont, surrogatePairCode } from "./documentFont";
import { keptWithFonts, readFontStream } from "./fontCache";
import { isDisplacement, isWidth, readNumbers } from "./fontNumbers";
import { holdsFontProgram, readFontFile2, type TrueTypeFile } from "./fontPrograms";
import { basicPlane, type CodeSearch, cffCodeMap, cidToGidResolver, trueTypeCodeMap } from "./programCodes";
import { readDisplacementArray, readWidthArray } from "./widthArrays";

const MAX_CODES = 65_536;
const DEFAULT_WIDTH = 1000;
const DEFAULT_DISPLACEMENT = -1000;

/** The predefined CMaps whose codes are characters in UTF-16. */
const UNICODE_CMAP = /^Uni(?:JIS|GB|CNS|KS)-(UCS2|UCS2-HW|UTF16)-([HV])$/;

interface Encoding {
  /** Null only where codes are characters and the CMap itself isn't at hand. */
  readonly cmap: CidCMap | null;
  /**
   * The length of a code, handed on as `codeBytes`.
   */
  readonly bytes: 1 | 2;
  readonly vertical: boolean;
  /** The codes are characters. Vertical encodings of this kind are searched like any other. */
  readonly unicode: "UCS2" | "UTF16" | null;
  /**
   * Set for the vertical CMaps that `UNICODE_CMAP` matches; it lets `cffCodeMap` give a character
   * the code of the same number.
   */
  readonly hasUnicodeNames: boolean;
}

/** A CIDFont with what is needed to read its program, which is read at most once and only when codes depend on it. */
interface CidFont {
  readonly dict: PdfDict;
  readonly descriptor: PdfDict;
  /**
   * Chooses between `trueTypeCodeMap` and `cffCodeMap`, and decides whether `trueType` is called
   * at all.
   */
  readonly isTrueType: boolean;
  readonly trueType: () => TrueTypeFile | null;
}

/** Reads a composite font, which must be embedded. */
export function readType0Font(objects: PdfObjects, ref: PdfRef, font: PdfDict): DocumentFont | null {
  const encoding = readEncoding(objects, font.entries.get("Encoding"));
  const cidFont = encoding && readCidFont(objects, font);
  if (!cidFont) return null;
  const codes = readCodes(objects, font, encoding, cidFont);
  const measured = codes.size > 0 ? measureCodes(objects, codes, encoding, cidFont) : null;
  // Checked after measuring, which may have emptied the map.
  if (!measured || codes.size === 0) return null;
  return {
    ref,
    firstChar: 0,
    widths: [],
    missing: 0,
    codes,
    ...measured,
    codeBytes: encoding.bytes,
    ...(encoding.cmap?.mixed && { mixedCodes: true }),
  };
}

function readEncoding(objects: PdfObjects, value: PdfValue | undefined): Encoding | null {
  const stored = objects.resolve(value);
  if (!isNameValue(stored)) {
    const cmap = objects.dict(value)?.stream ? cachedEmbeddedCMap(objects, value) : null;
    return cmap && { cmap, bytes: cmap.bytes, vertical: false, unicode: null, hasUnicodeNames: false };
  }
  // A name that doesn't match leaves both parts undefined and goes on to the general case below,
  // as the vertical names do.
  const [, form, direction] = UNICODE_CMAP.exec(stored.name) ?? [];
  if (direction === "H") {
    // For UTF-16 no CMap is asked for, so CIDs can come only from the glyphs of a TrueType
    // program.
    const cmap = form === "UTF16" ? null : predefinedCMap(stored.name);
    // A CMap that fails this test is dropped but the font is still read, because its codes are
    // known to be characters.
    const isUsable = cmap?.bytes === 2 && !cmap.vertical && !cmap.mixed;
    const unicode = form === "UTF16" ? "UTF16" : "UCS2";
    return { cmap: isUsable ? cmap : null, bytes: 2, vertical: false, unicode, hasUnicodeNames: false };
  }
  const cmap = predefinedCMap(stored.name);
  if (!cmap) return null;
  const vertical = cmap.vertical ?? false;
  return { cmap, bytes: cmap.bytes, vertical, unicode: null, hasUnicodeNames: direction === "V" };
}

function readCidFont(objects: PdfObjects, font: PdfDict): CidFont | null {
  const dict = objects.dict(objects.array(font.entries.get("DescendantFonts"))?.[0]);
  const subtype = objects.name(dict?.entries.get("Subtype"));
  const descriptor = objects.dict(dict?.entries.get("FontDescriptor"));
  if (!dict || !descriptor || !holdsFontProgram(objects, descriptor)) return null;
  if (subtype !== "CIDFontType0" && subtype !== "CIDFontType2") return null;
  const trueType = once(() => readFontFile2(objects, descriptor));
  return { dict, descriptor, isTrueType: subtype === "CIDFontType2", trueType };
}

function once<T>(read: () => T): () => T {
  // The result sits in an object so that a null from `read` counts as a result too, and a damaged
  // program isn't parsed again.
  let result: { readonly value: T } | null = null;
  return () => {
    result ??= { value: read() };
    return result.value;
  };
}

/** The code of each character. */
function readCodes(objects: PdfObjects, font: PdfDict, encoding: Encoding, cidFont: CidFont): Map<number, number> {
  const { cmap, vertical, unicode, hasUnicodeNames } = encoding;
  const search = (writing: CodeSearch["writing"]) => {
    // Without a CMap there is no way from a CID back to a code, so the search finds nothing.
    if (!cmap) return new Map<number, number>();
    if (cidFont.isTrueType) return trueTypeCodeMap(objects, cidFont.dict, cidFont.trueType(), { cmap, writing });
    return cffCodeMap(objects, cidFont.descriptor, { cmap, writing }, hasUnicodeNames);
  };

  const codes = parseToUnicode(readFontStream(objects, font.entries.get("ToUnicode")));
  if (codes.size === 0) {
    // Only UTF-16 can write characters above U+FFFF, so only then is the program read for them; a
    // CFF program adds none.
    if (unicode) return unicodeCodes(unicode === "UTF16" && cidFont.isTrueType ? cidFont.trueType() : null);
    return search(vertical ? "vertical" : "horizontal");
  }
  // Vertical forms replace the codes of characters that `ToUnicode` already gives, and add no new
  // characters.
  if (vertical) for (const [character, code] of search("forms")) if (codes.has(character)) codes.set(character, code);
  return codes;
}

function unicodeCodes(program: TrueTypeFile | null): Map<number, number> {
  const codes = new Map<number, number>();
  for (const character of basicPlane()) codes.set(character, character);
  if (program) addSupplementaryCodes((character) => program.font.glyphFor(character) > 0, codes);
  return codes;
}

/** Adds the characters above U+FFFF that a program draws, with the codes that UTF-16 encodings give them. */
function addSupplementaryCodes(hasGlyph: (character: number) => boolean, codes: Map<number, number>): void {
  // The basic plane fills 63,456 entries, which leaves room for 2,080 characters here before the
  // limit ends the loop.
  for (let character = 0x10000; character <= 0x10ffff && codes.size < MAX_CODES; character++) {
    if (hasGlyph(character)) codes.set(character, surrogatePairCode(character));
  }
}

/**
 * Both maps go by code, not by character, so characters that share a code share its measures.
 */
type Measures = Pick<DocumentFont, "codeWidths" | "verticalAdvances">;

/** Measures each code, and takes out of `codes` the characters whose code leads to no CID. */
function measureCodes(
  objects: PdfObjects,
  codes: Map<number, number>,
  { cmap, vertical, unicode }: Encoding,
  cidFont: CidFont,
): Measures {
  const { entries } = cidFont.dict;
  // Needed only when no CMap gives the CIDs. With a CFF program the CIDs then stay unknown, and
  // each code gets the default width.
  const program = !cmap && unicode && cidFont.isTrueType ? cidFont.trueType() : null;
  const programCid = program ? cidToGidResolver(objects, cidFont.dict, program) : () => undefined;
  const cidOf = (code: number) => (cmap ? cmap.cids.get(code) : programCid(code));

  const defaultWidth = objects.number(entries.get("DW"));
  const widths = readWidthArray(objects, entries.get("W"));
  // The second number of `DW2` is the displacement; the first belongs to the origin and isn't
  // used.
  const defaultDisplacement = readNumbers(objects, entries.get("DW2"), 2)?.[1];
  const displacements = readDisplacementArray(objects, vertical ? entries.get("W2") : undefined);

  const codeWidths = new Map<number, number>();
  const verticalAdvances = new Map<number, number>();
  for (const [character, code] of codes) {
    const cid = cidOf(code);
    if (cmap && cid === undefined) {
      // Deleting the current entry of a Map during its own loop skips none of the others.
      codes.delete(character);
      continue;
    }
    // The arrays hold no negative CIDs, so -1 finds nothing and leads to the defaults.
    const known = cid ?? -1;
    codeWidths.set(code, widths.get(known) ?? (isWidth(defaultWidth) ? defaultWidth : DEFAULT_WIDTH));
    if (!vertical) continue;
    const fallback = isDisplacement(defaultDisplacement) ? defaultDisplacement : DEFAULT_DISPLACEMENT;
    // Turns a downward displacement into a positive advance: -1000 gives 1000, while an upward 200
    // gives 0.
    verticalAdvances.set(code, Math.max(0, -(displacements.get(known) ?? fallback)));
  }
  return vertical ? { codeWidths, verticalAdvances } : { codeWidths };
}

/** The CMap stream of a font, read once for the document whose font is being loaded. */
function cachedEmbeddedCMap(objects: PdfObjects, encoding: PdfValue | undefined): CidCMap | null {
  const read = () => readEmbeddedCMap(objects, encoding);
  // The reference is the key to the kept CMap; an encoding without one is read each time.
  return isRefValue(encoding) ? keptWithFonts("cmap", encoding, read, sizeOf) : read();
}

/**
 * An estimate for the cache: 100 CIDs count as 4,064, and a failed read still counts as 64.
 */
const sizeOf = (cmap: CidCMap | null) => 64 + 40 * (cmap?.cids.size ?? 0);

/*
 * Opens a CFF font, bare or inside an OpenType file, and offers its glyphs for drawing or the
 * names of its codes. The constructor of CffFile walks the leading indexes in file order, since
 * each one begins where the one before it ends, and then finds the charstrings through the top
 * dictionary. From these, the charset, encoding and font dictionaries are read on request. Glyph
 * numbers are one higher than in the font: 0 means that nothing was found, and the first
 * charstring is glyph 1.
 */
import { viewBytes } from "@quorvel/core/bytes";
import { firstIndexInSorted } from "@quorvel/core/sortedList";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import {
  CFF_OPERATORS,
  type CffDict,
  type CffIndex,
  FIRST_CUSTOM_STRING,
  readCffCharset,
  readCffDict,
  readCffIndex,
} from "../cff/cffStructure";
import { listedTables, SfntReader } from "../truetype/sfnt";
import { standardGlyphName, standardString } from "./encodings";
import { type GlyphMatrix, glyphMatrix } from "./glyphPath";
import { FONT_LIMITS, type FontLimits, GlyphCache, type GlyphProgram } from "./glyphProgram";
import { drawType2Glyph, type Subroutines, type Type2Font } from "./type2Charstrings";

/** The glyphs of a font in the Compact Font Format (Adobe's Technical Note 5176). */

const MAX_TABLES = 64;
const MAX_FONT_DICTS = 256;
const MAX_NAME = 127;

/** Throws, saying why, for a file that it can't use. */
export function readCffFont(bytes: Uint8Array, limits = FONT_LIMITS): GlyphProgram {
  // The program keeps reading charstrings out of these bytes as glyphs are asked for, so the
  // caller must leave them unchanged while it is in use.
  return readCff(bytes, limits, (file) => file.program());
}

/** The names of its codes; null for a font in the standard encoding. Throws where `readCffFont` does. */
export function cffGlyphNames(bytes: Uint8Array): ReadonlyMap<number, string> | null {
  return readCff(bytes, FONT_LIMITS, (file) => file.namesByCode());
}

function readCff<Result>(bytes: Uint8Array, limits: FontLimits, read: (file: CffFile) => Result): Result {
  if (bytes.length > limits.bytes) throw new Error("cff: too large");
  const data = latin1Text(bytes.subarray(0, 4)) === "OTTO" ? cffTable(bytes) : bytes;
  try {
    return read(new CffFile(data, limits.glyphs));
  } catch (error) {
    // A DataView throws a RangeError when read past its end, which here means a file that breaks
    // off. Other errors already say why and pass through.
    throw error instanceof RangeError ? new Error("cff: ends early") : error;
  }
}

function cffTable(bytes: Uint8Array): Uint8Array {
  const table = listedTables(new SfntReader(bytes), MAX_TABLES).get("CFF ");
  if (!table) throw new Error("otto: no CFF table");
  const { offset, length } = table;
  if (length < 8 || offset + length > bytes.length) throw new Error("otto: CFF table outside the file");
  // Offsets inside CFF data count from its own first byte, so the table has to become an array
  // that starts at 0.
  return bytes.subarray(offset, offset + length);
}

interface ScaledFont extends Type2Font {
  readonly matrix: GlyphMatrix;
}

const NO_SUBROUTINES: Subroutines = { length: 0, item: () => null };

class CffFile {
  private readonly view: DataView;
  private readonly top: CffDict;
  private readonly strings: CffIndex;
  private readonly globalSubroutines: CffIndex;
  private readonly charstrings: CffIndex;
  private readonly glyphCount: number;
  /** Private dictionaries can lie over each other; together they may be as long as the file. */
  private privateBytesLeft: number;

  constructor(
    private readonly data: Uint8Array,
    maxGlyphs: number,
  ) {
    this.view = viewBytes(data);
    this.privateBytesLeft = data.length;
    if (data.length < 8 || data[0] !== 1) throw new Error("cff: header");
    const names = readCffIndex(data, data[2]);
    const tops = readCffIndex(data, names.end);
    this.strings = readCffIndex(data, tops.end);
    this.globalSubroutines = readCffIndex(data, this.strings.end);
    const top = tops.item(0);
    if (!top) throw new Error("cff: no top dict");
    this.top = readCffDict(top);
    // A missing operator reads as 0, which the next check turns away along with offsets past the
    // end.
    const start = this.offsetOf(CFF_OPERATORS.charStrings);
    if (!(start > 0 && start < data.length)) throw new Error("cff: no CharStrings");
    this.charstrings = readCffIndex(data, start);
    this.glyphCount = Math.min(this.charstrings.length, maxGlyphs);
  }

  program(): GlyphProgram {
    const { charstrings, glyphCount, top } = this;
    const isOfCids = top.has(CFF_OPERATORS.collection);
    const charset = this.charset();
    const fonts = isOfCids ? this.fontDicts() : [this.fontOf(top)];
    const fontNumber = isOfCids ? this.fontSelection() : () => 0;
    // The selection counts glyphs from 0, hence the step down. A number without a dictionary falls
    // back to the first, which exists even when the font lists none.
    const fontOfGlyph = (glyph: number) => fonts[fontNumber(glyph - 1)] ?? fonts[0];
    const names = isOfCids ? new Map<string, number>() : this.names(charset);
    const codes = this.codes();
    const glyphByName = (name: string) => names.get(name) ?? 0;
    // The codes are those of the standard encoding, whatever encoding the font has. An unknown
    // name leads to glyph 0, so to item -1, which is null.
    const charstringOfCode = (code: number) => charstrings.item(glyphByName(standardGlyphName(code) ?? "") - 1);
    const cache = new GlyphCache(
      glyphCount,
      (glyph) => fontOfGlyph(glyph).matrix,
      (glyph, path) => drawType2Glyph({ ...fontOfGlyph(glyph), charstringOfCode }, charstrings.item(glyph - 1)!, path),
    );
    const drawing = {
      numGlyphs: glyphCount + 1,
      glyphByName,
      outline: (glyph: number) => cache.get(glyph).outline,
      advance: (glyph: number) => cache.get(glyph).advance,
    };
    if (isOfCids) {
      const cids = firstPlaces(charset);
      return { ...drawing, glyphByBuiltinCode: () => 0, glyphByCid: (cid) => cids.get(cid) ?? 0 };
    }
    return {
      ...drawing,
      // A font with its own encoding gets 0 for a code that it leaves out, with no second try by
      // the standard name.
      glyphByBuiltinCode: (code) => (codes ? (codes.get(code) ?? 0) : glyphByName(standardGlyphName(code) ?? "")),
      // Without CIDs of its own, the font takes the number as a place counted from 0: of 10
      // glyphs, 9 gives glyph 10 and 10 gives 0.
      glyphByCid: (cid) => (cid < glyphCount ? cid + 1 : 0),
    };
  }

  namesByCode(): ReadonlyMap<number, string> | null {
    const codes = this.top.has(CFF_OPERATORS.collection) ? null : this.codes();
    if (!codes) return null;
    const names = new Map(Array.from(this.names(this.charset()), ([name, glyph]) => [glyph, name]));
    return new Map(Array.from(codes, ([code, glyph]) => [code, names.get(glyph) ?? ".notdef"]));
  }

  private offsetOf(key: number): number {
    return this.top.get(key)?.[0] ?? 0;
  }

  /** The string id, or the CID, of each glyph. */
  private charset(): readonly number[] {
    const count = this.glyphCount;
    const start = this.offsetOf(CFF_OPERATORS.charset);
    if (start <= 2) return Array.from({ length: count }, (_, i) => i);
    return readCffCharset(this.data, start, count);
  }

  private names(charset: readonly number[]): ReadonlyMap<string, number> {
    const names = new Map<string, number>();
    for (const [index, id] of charset.entries()) {
      // Standard ids fall below the custom ones and give a negative place, which the index answers
      // with null: id 34 asks for -357.
      const custom = this.strings.item(id - FIRST_CUSTOM_STRING);
      const name = custom && custom.length <= MAX_NAME ? latin1Text(custom) : standardString(id);
      if (name && !names.has(name)) names.set(name, index + 1);
    }
    return names;
  }

  /** Null for a font in the standard encoding. */
  private codes(): ReadonlyMap<number, number> | null {
    const { view } = this;
    const start = this.offsetOf(CFF_OPERATORS.encoding);
    if (start <= 1) return null;
    const codes = new Map<number, number>();
    // The top bit only tells that supplementary codes follow, so it is masked off to leave the
    // format.
    const format = view.getUint8(start) & 0x7f;
    const count = view.getUint8(start + 1);
    // An encoding doesn't list .notdef, the first charstring and glyph 1 here, so its first code
    // belongs to glyph 2.
    let glyph = 2;
    for (let i = 0; i < count; i++) {
      if (format === 0) codes.set(view.getUint8(start + 2 + i), glyph++);
      else {
        const first = view.getUint8(start + 2 + 2 * i);
        const following = view.getUint8(start + 3 + 2 * i);
        // A first code of 65 with 2 following gives 65, 66 and 67 to three glyphs in a row.
        for (let code = first; code <= first + following; code++) codes.set(code, glyph++);
      }
    }
    return codes.size > 0 ? codes : null;
  }

  private fontDicts(): readonly ScaledFont[] {
    const start = this.offsetOf(CFF_OPERATORS.fontDicts);
    const dicts = start > 0 ? readCffIndex(this.data, start) : NO_SUBROUTINES;
    const count = Math.min(dicts.length, MAX_FONT_DICTS);
    if (count === 0) return [this.fontOf(new Map())];
    return Array.from({ length: count }, (_, i) => this.fontOf(readCffDict(dicts.item(i)!)));
  }

  private fontOf(dict: CffDict): ScaledFont {
    const { globalSubroutines } = this;
    const matrix = this.matrixOf(dict);
    const [size = 0, offset = 0] = dict.get(CFF_OPERATORS.private) ?? [];
    const isInside = size > 0 && offset > 0 && offset + size <= this.data.length;
    // In a file of 1000 bytes, two dictionaries that name the same 600 leave 400 after the first,
    // so the second goes without subroutines and widths. Running program() again on the same
    // CffFile would start from what is left.
    if (!isInside || size > this.privateBytesLeft) {
      return { matrix, globalSubroutines, subroutines: NO_SUBROUTINES, defaultWidth: 0, nominalWidth: 0 };
    }
    this.privateBytesLeft -= size;
    const own = readCffDict(this.data.subarray(offset, offset + size));
    return {
      matrix,
      globalSubroutines,
      subroutines: this.subroutinesAt(offset, own.get(CFF_OPERATORS.subroutines)?.[0] ?? 0),
      defaultWidth: own.get(CFF_OPERATORS.defaultWidth)?.[0] ?? 0,
      nominalWidth: own.get(CFF_OPERATORS.nominalWidth)?.[0] ?? 0,
    };
  }

  /** Fonts of CIDs may tell it in each of their parts, for all of them, or in both places. */
  private matrixOf(part: CffDict): GlyphMatrix {
    const stated = [this.top, part].flatMap((dict) => {
      const matrix = dict.get(CFF_OPERATORS.fontMatrix);
      return matrix && matrix[0] > 0 ? [matrix] : [];
    });
    // The matrix with the smaller first number is taken whole, not multiplied with the other: of
    // 0.001 and 1 it is the one with 0.001. The list is new, so sorting it leaves the dictionaries
    // alone.
    return glyphMatrix(stated.sort(([first], [second]) => first - second)[0]);
  }

  private subroutinesAt(base: number, offset: number): Subroutines {
    if (offset <= 0) return NO_SUBROUTINES;
    try {
      // The offset counts from the start of the private dictionary, not of the file: 40 in one at
      // 500 means 540.
      return readCffIndex(this.data, base + offset);
    } catch {
      return NO_SUBROUTINES; // glyphs that call them draw the rest
    }
  }

  /** Gives the place of a glyph's font dictionary. */
  private fontSelection(): (glyph: number) => number {
    const { data, view } = this;
    const start = this.offsetOf(CFF_OPERATORS.fontDictSelect);
    if (start <= 0 || start >= data.length) return () => 0;
    if (data[start] === 0) return (glyph) => data[start + 1 + glyph] ?? 0;
    if (data[start] !== 3) return () => 0;
    const count = view.getUint16(start + 1);
    const ranges = Array.from({ length: count }, (_, i) => ({
      first: view.getUint16(start + 3 + 3 * i),
      font: view.getUint8(start + 5 + 3 * i),
    }));
    // Finds the first range that begins after the glyph and steps back one, so the ranges must
    // ascend. With ranges from 0, 10 and 25, glyph 12 stops at place 2 and belongs to range 1. A
    // glyph before the first range gets font 0.
    return (glyph) => ranges[firstIndexInSorted(ranges, ({ first }) => first > glyph) - 1]?.font ?? 0;
  }
}

/** Glyphs by what a list says of them; of several the first counts. */
function firstPlaces(ids: readonly number[]): ReadonlyMap<number, number> {
  const places = new Map<number, number>();
  // The ids 0, 5, 5 give 0 to glyph 1 and 5 to glyph 2; glyph 3 can't be reached by its id.
  for (const [index, id] of ids.entries()) if (!places.has(id)) places.set(id, index + 1);
  return places;
}

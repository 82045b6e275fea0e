import { latin1Text } from "@quorvel/pdf/objects/syntax";
import { standardGlyphName, standardString } from "./encodings";
import { FONT_LIMITS, GlyphCache, type GlyphProgram } from "./glyphProgram";
import { drawType2Glyph, type Subroutines, type Type2Font } from "./type2Charstrings";

/** The glyphs of a font in the Compact Font Format (Adobe's Technical Note 5176). */

const MAX_TABLES = 64;
const MAX_OPERANDS = 48;
const MAX_REAL = 64;
const MAX_FONT_DICTS = 256;
const MAX_NAME = 127;
/** The string ids below this one are the format's own. */
const FIRST_CUSTOM_STRING = 391;

const CHARSET = 15;
const ENCODING = 16;
const CHAR_STRINGS = 17;
const PRIVATE = 18;
const SUBROUTINES = 19;
const DEFAULT_WIDTH = 20;
const NOMINAL_WIDTH = 21;
const FONT_MATRIX = 1207;
const ROS = 1230;
const FONT_DICTS = 1236;
const FONT_DICT_SELECT = 1237;

/** Throws, saying why, for a file that it can't use. */
export function readCffFont(bytes: Uint8Array, limits = FONT_LIMITS): GlyphProgram {
  if (bytes.length > limits.bytes) throw new Error("cff: too large");
  const data = latin1Text(bytes.subarray(0, 4)) === "OTTO" ? cffTable(bytes) : bytes;
  try {
    return new CffFile(data, limits.glyphs).program();
  } catch (error) {
    throw error instanceof RangeError ? new Error("cff: ends early") : error;
  }
}

function cffTable(bytes: Uint8Array): Uint8Array {
  const view = viewOf(bytes);
  const count = bytes.length < 12 ? 0 : Math.min(view.getUint16(4), MAX_TABLES);
  for (let at = 12; at < 12 + 16 * count && at + 16 <= bytes.length; at += 16) {
    if (latin1Text(bytes.subarray(at, at + 4)) !== "CFF ") continue;
    const offset = view.getUint32(at + 8);
    const length = view.getUint32(at + 12);
    if (offset >= bytes.length || length < 8 || offset + length > bytes.length) {
      throw new Error("otto: CFF table outside the file");
    }
    return bytes.subarray(offset, offset + length);
  }
  throw new Error("otto: no CFF table");
}

function viewOf(bytes: Uint8Array): DataView {
  return new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
}

type Dict = ReadonlyMap<number, readonly number[]>;

interface ScaledFont extends Type2Font {
  /** Turns its units into thousandths of an em. */
  readonly scale: number;
}

/** A list of byte strings. They are looked up as they are needed, since files can name one list many times. */
interface CffIndex extends Subroutines {
  /** Where the data after it begins. */
  readonly end: number;
}

const NO_SUBROUTINES: Subroutines = { length: 0, item: () => null };

class CffFile {
  private readonly view: DataView;
  private readonly top: Dict;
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
    this.view = viewOf(data);
    this.privateBytesLeft = data.length;
    if (data.length < 8 || data[0] !== 1) throw new Error("cff: header");
    const names = this.index(data[2]);
    const tops = this.index(names.end);
    this.strings = this.index(tops.end);
    this.globalSubroutines = this.index(this.strings.end);
    const top = tops.item(0);
    if (!top) throw new Error("cff: no top dict");
    this.top = readDict(top);
    const start = this.offsetOf(CHAR_STRINGS);
    if (!(start > 0 && start < data.length)) throw new Error("cff: no CharStrings");
    this.charstrings = this.index(start);
    this.glyphCount = Math.min(this.charstrings.length, maxGlyphs);
  }

  program(): GlyphProgram {
    const { charstrings, glyphCount, top } = this;
    const isOfCids = top.has(ROS);
    const charset = this.charset();
    const fonts = isOfCids ? this.fontDicts() : [this.fontOf(top)];
    const fontNumber = isOfCids ? this.fontSelection() : () => 0;
    const fontOfGlyph = (glyph: number) => fonts[fontNumber(glyph - 1)] ?? fonts[0];
    const names = isOfCids ? new Map<string, number>() : this.names(charset);
    const codes = this.codes();
    const glyphByName = (name: string) => names.get(name) ?? 0;
    const charstringOfCode = (code: number) => charstrings.item(glyphByName(standardGlyphName(code) ?? "") - 1);
    const cache = new GlyphCache(
      glyphCount,
      (glyph) => fontOfGlyph(glyph).scale,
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
      glyphByBuiltinCode: (code) => (codes ? (codes.get(code) ?? 0) : glyphByName(standardGlyphName(code) ?? "")),
      glyphByCid: (cid) => (cid < glyphCount ? cid + 1 : 0),
    };
  }

  private index(start: number): CffIndex {
    const { data, view } = this;
    if (start + 2 > data.length) throw new Error("cff: index");
    const length = view.getUint16(start);
    if (length === 0) return { length, end: start + 2, item: () => null };
    const size = data[start + 2];
    if (!(size >= 1 && size <= 4)) throw new Error("cff: offSize");
    const base = start + 2 + (length + 1) * size;
    if (base + 1 > data.length) throw new Error("cff: index offsets");
    const offsetOf = (i: number) => {
      let offset = 0;
      for (let at = start + 3 + i * size; at < start + 3 + (i + 1) * size; at++) offset = offset * 256 + data[at];
      return offset;
    };
    const end = base + offsetOf(length);
    if (end > data.length) throw new Error("cff: index data");
    return {
      ...{ length, end },
      item(i) {
        if (!(i >= 0 && i < length)) return null;
        const [from, to] = [offsetOf(i), offsetOf(i + 1)];
        const isSound = from >= 1 && to >= from && base + to <= data.length;
        return isSound ? data.subarray(base + from, base + to) : new Uint8Array();
      },
    };
  }

  private offsetOf(key: number): number {
    return this.top.get(key)?.[0] ?? 0;
  }

  /** The string id, or the CID, of each glyph. */
  private charset(): readonly number[] {
    const { view } = this;
    const count = this.glyphCount;
    const start = this.offsetOf(CHARSET);
    if (start <= 2) return Array.from({ length: count }, (_, i) => i);
    const format = view.getUint8(start);
    const ids = [0];
    for (let at = start + 1; ids.length < count; ) {
      const first = view.getUint16(at);
      at += 2;
      let following = 0;
      if (format === 1) following = view.getUint8(at);
      else if (format === 2) following = view.getUint16(at);
      at += format === 1 || format === 2 ? format : 0;
      for (let i = 0; i <= following && ids.length < count; i++) ids.push(first + i);
    }
    return ids;
  }

  private names(charset: readonly number[]): ReadonlyMap<string, number> {
    const names = new Map<string, number>();
    for (const [index, id] of charset.entries()) {
      const custom = this.strings.item(id - FIRST_CUSTOM_STRING);
      const name = custom && custom.length <= MAX_NAME ? latin1Text(custom) : standardString(id);
      if (name && !names.has(name)) names.set(name, index + 1);
    }
    return names;
  }

  /** Null for a font in the standard encoding. */
  private codes(): ReadonlyMap<number, number> | null {
    const { view } = this;
    const start = this.offsetOf(ENCODING);
    if (start <= 1) return null;
    const codes = new Map<number, number>();
    const format = view.getUint8(start) & 0x7f;
    const count = view.getUint8(start + 1);
    let glyph = 2;
    for (let i = 0; i < count; i++) {
      if (format === 0) codes.set(view.getUint8(start + 2 + i), glyph++);
      else {
        const first = view.getUint8(start + 2 + 2 * i);
        const following = view.getUint8(start + 3 + 2 * i);
        for (let code = first; code <= first + following; code++) codes.set(code, glyph++);
      }
    }
    return codes.size > 0 ? codes : null;
  }

  private fontDicts(): readonly ScaledFont[] {
    const start = this.offsetOf(FONT_DICTS);
    const dicts = start > 0 ? this.index(start) : NO_SUBROUTINES;
    const count = Math.min(dicts.length, MAX_FONT_DICTS);
    if (count === 0) return [this.fontOf(new Map())];
    return Array.from({ length: count }, (_, i) => this.fontOf(readDict(dicts.item(i)!)));
  }

  private fontOf(dict: Dict): ScaledFont {
    const { globalSubroutines } = this;
    const scale = this.scaleOf(dict);
    const [size = 0, offset = 0] = dict.get(PRIVATE) ?? [];
    const isInside = size > 0 && offset > 0 && offset + size <= this.data.length;
    if (!isInside || size > this.privateBytesLeft) {
      return { scale, globalSubroutines, subroutines: NO_SUBROUTINES, defaultWidth: 0, nominalWidth: 0 };
    }
    this.privateBytesLeft -= size;
    const own = readDict(this.data.subarray(offset, offset + size));
    return {
      scale,
      globalSubroutines,
      subroutines: this.subroutinesAt(offset, own.get(SUBROUTINES)?.[0] ?? 0),
      defaultWidth: own.get(DEFAULT_WIDTH)?.[0] ?? 0,
      nominalWidth: own.get(NOMINAL_WIDTH)?.[0] ?? 0,
    };
  }

  /** Fonts of CIDs may tell it in each of their parts, for all of them, or in both places. */
  private scaleOf(part: Dict): number {
    const stated = [this.top, part].map((dict) => dict.get(FONT_MATRIX)?.[0] ?? 0).filter((scale) => scale > 0);
    const scale = 1000 * Math.min(...stated);
    return scale > 0 && scale < 1000 ? scale : 1;
  }

  private subroutinesAt(base: number, offset: number): Subroutines {
    if (offset <= 0) return NO_SUBROUTINES;
    try {
      return this.index(base + offset);
    } catch {
      return NO_SUBROUTINES; // glyphs that call them draw the rest
    }
  }

  /** Gives the place of a glyph's font dictionary. */
  private fontSelection(): (glyph: number) => number {
    const { data, view } = this;
    const start = this.offsetOf(FONT_DICT_SELECT);
    if (start <= 0 || start >= data.length) return () => 0;
    if (data[start] === 0) return (glyph) => data[start + 1 + glyph] ?? 0;
    if (data[start] !== 3) return () => 0;
    const count = view.getUint16(start + 1);
    const ranges = Array.from({ length: count }, (_, i) => ({
      first: view.getUint16(start + 3 + 3 * i),
      font: view.getUint8(start + 5 + 3 * i),
    }));
    return (glyph) => {
      let low = 0;
      for (let high = count; low < high; ) {
        const middle = (low + high) >> 1;
        if (ranges[middle].first <= glyph) low = middle + 1;
        else high = middle;
      }
      return ranges[low - 1]?.font ?? 0;
    };
  }
}

/** Glyphs by what a list says of them; of several the first counts. */
function firstPlaces(ids: readonly number[]): ReadonlyMap<number, number> {
  const places = new Map<number, number>();
  for (const [index, id] of ids.entries()) if (!places.has(id)) places.set(id, index + 1);
  return places;
}

function readDict(bytes: Uint8Array): Dict {
  const view = viewOf(bytes);
  const entries = new Map<number, readonly number[]>();
  let operands: number[] = [];
  for (let at = 0; at < bytes.length; ) {
    const byte = bytes[at++];
    if (byte <= 21) {
      entries.set(byte === 12 ? 1200 + (bytes[at++] ?? 0) : byte, operands);
      operands = [];
      continue;
    }
    let value = 0;
    if (byte === 28) {
      value = view.getInt16(at);
      at += 2;
    } else if (byte === 29) {
      value = view.getInt32(at);
      at += 4;
    } else if (byte === 30) {
      const real = realAt(bytes, at);
      value = real.value;
      at = real.end;
    } else if (byte >= 32 && byte <= 246) value = byte - 139;
    else if (byte >= 247 && byte <= 250) value = (byte - 247) * 256 + bytes[at++] + 108;
    else if (byte >= 251 && byte <= 254) value = -(byte - 251) * 256 - bytes[at++] - 108;
    operands.push(value);
    if (operands.length > MAX_OPERANDS) operands.shift();
  }
  return entries;
}

const REAL_PARTS = ["0", "1", "2", "3", "4", "5", "6", "7", "8", "9", ".", "E", "E-", "", "-"];

/** A decimal number in half bytes, up to the one that ends it. */
function realAt(bytes: Uint8Array, start: number): { value: number; end: number } {
  let text = "";
  for (let at = start; at < Math.min(bytes.length, start + MAX_REAL); at++) {
    for (const half of [bytes[at] >> 4, bytes[at] & 15]) {
      if (half === 15) {
        const value = Number(text);
        return { value: Number.isFinite(value) ? value : 0, end: at + 1 };
      }
      text += REAL_PARTS[half];
    }
  }
  return { value: 0, end: start + MAX_REAL };
}

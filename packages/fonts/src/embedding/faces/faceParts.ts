import { baseOfJoinedCode, joinedCodeOf, STACKED_MARK_CODES } from "../../arabic/shaping/privateCodes";
import type { FontBox, FontProgram } from "../../programs/truetype/readTrueType";
import { subsetTrueType } from "./subsetTrueType";

/** Arabic ligatures whose compatibility form is not what was typed. */
const PRESENTATION_TEXT_OVERRIDES: ReadonlyMap<string, string> = new Map([
  ["\uFDF2", "\u0627\u0644\u0644\u0651\u0670\u0647"],
]);

const STACKED_MARK_TEXT: ReadonlyMap<number, string> = new Map([
  [STACKED_MARK_CODES.kasra, "\u0650\u0651"],
  [STACKED_MARK_CODES.kasratan, "\u064D\u0651"],
]);

/** What a face needs of its font: the file's own outlines matter only to Type 3 faces. */
export type FaceProgram = Omit<FontProgram, "outline" | "glyphBox"> &
  Partial<Pick<FontProgram, "outline" | "glyphBox">>;

/** The values of a PDF font descriptor, in a 1000-unit em. */
export interface FaceDescriptor {
  readonly flags: number;
  readonly bbox: FontBox;
  readonly italicAngle: number;
  readonly ascent: number;
  readonly descent: number;
  readonly capHeight: number;
  readonly stemV: number;
}

export interface Type3Parts {
  readonly fontName: string;
  readonly firstChar: number;
  readonly lastChar: number;
  /** One for each code from `firstChar` to `lastChar`. */
  readonly widths: readonly number[];
  /** Code to the content of its glyph procedure. */
  readonly procs: ReadonlyMap<number, string>;
  readonly bbox: FontBox;
  readonly toUnicode: string;
  readonly descriptor: FaceDescriptor;
}

/** Everything that a PDF font of the used glyphs is written from. */
export interface FaceParts {
  readonly baseFont: string;
  /** Empty for Type 3 faces, as are `cidToGidMap` and `widths`. */
  readonly fontFile: Uint8Array;
  readonly cidToGidMap: Uint8Array;
  /** The W array of a CID font: first glyph id, then the advances from there on. */
  readonly widths: readonly (number | readonly number[])[];
  readonly toUnicode: string;
  readonly descriptor: FaceDescriptor;
  readonly type3?: Type3Parts;
}

/** A glyph of a Type 3 face as it is written. */
export interface Type3Glyph {
  readonly code: number;
  /** The character that it was first drawn for. */
  readonly char: string;
  readonly width: number;
  /** PDF path operators; empty for a blank glyph. */
  readonly path: string;
}

const SYMBOLIC = 4;
const NON_SYMBOLIC = 32;

/** `used` maps the program's glyph ids to the characters that they were drawn for. */
export function type0Parts(program: FaceProgram, used: ReadonlyMap<number, string>): FaceParts {
  const glyphs = [...used].sort(([a], [b]) => a - b);
  const ids = glyphs.map(([gid]) => gid);
  const codes = new Map(glyphs.map(([gid, char]) => [char.codePointAt(0)!, gid]));
  const { bytes, order } = subsetTrueType(program, ids, codes);

  const cidToGidMap = new Uint8Array(2 * ((ids.at(-1) ?? 0) + 1));
  const newIds = new Map(order.map((gid, i) => [gid, i]));
  for (const gid of ids) new DataView(cidToGidMap.buffer).setUint16(2 * gid, newIds.get(gid) ?? 0);

  return {
    baseFont: `${subsetTag(ids, program.postScriptName)}+${program.postScriptName}`,
    fontFile: bytes,
    cidToGidMap,
    widths: widthRuns(program, ids),
    toUnicode: toUnicodeMap(glyphs, 4),
    descriptor: descriptorOf(program, NON_SYMBOLIC),
  };
}

export function type3Parts(program: FaceProgram, unsorted: readonly Type3Glyph[]): Type3Parts {
  const glyphs = [...unsorted].sort((a, b) => a.code - b.code);
  const firstChar = glyphs[0]?.code ?? 1;
  const lastChar = glyphs.at(-1)?.code ?? 1;
  const widths = new Array<number>(lastChar - firstChar + 1).fill(0);
  for (const { code, width } of glyphs) widths[code - firstChar] = width;
  const descriptor = descriptorOf(program, SYMBOLIC);
  return {
    fontName: program.postScriptName,
    firstChar,
    lastChar,
    widths,
    procs: new Map(glyphs.map((glyph) => [glyph.code, procedureOf(glyph)])),
    bbox: descriptor.bbox,
    toUnicode: toUnicodeMap(
      glyphs.map(({ code, char }) => [code, char]),
      2,
    ),
    descriptor,
  };
}

/** Readers pass over glyphs without a width or a size: one that is there only to be copied tells the size of a letter. */
const SILENT_GLYPH = "0 0 0 0 500 500 d1";

function procedureOf({ width, path }: Type3Glyph): string {
  if (path) return `${width} 0 d0\n${path}\nf`;
  return width === 0 ? SILENT_GLYPH : `${width} 0 d0`;
}

function descriptorOf(program: FaceProgram, kind: number): FaceDescriptor {
  const scaled = (value: number) => Math.round((value * 1000) / program.unitsPerEm);
  const [xMin, yMin, xMax, yMax] = program.bbox;
  return {
    flags: kind + (program.fixedPitch ? 1 : 0) + (program.italicAngle !== 0 ? 64 : 0),
    bbox: [scaled(xMin), scaled(yMin), scaled(xMax), scaled(yMax)],
    italicAngle: program.italicAngle,
    ascent: scaled(program.ascent),
    descent: scaled(program.descent),
    capHeight: scaled(program.capHeight),
    stemV: program.weight >= 600 ? 140 : 80,
  };
}

function widthRuns(program: FaceProgram, ids: readonly number[]): (number | number[])[] {
  const runs: (number | number[])[] = [];
  let run: number[] = [];
  ids.forEach((gid, i) => {
    if (i === 0 || gid !== ids[i - 1]! + 1) {
      run = [];
      runs.push(gid, run);
    }
    run.push(Math.round((program.advance(gid) * 1000) / program.unitsPerEm));
  });
  return runs;
}

/** Six letters that tell subsets of one font apart; the same glyphs always give the same ones. */
function subsetTag(ids: readonly number[], postScriptName: string): string {
  let hash = 2166136261;
  for (const value of [...ids, postScriptName.length]) hash = Math.imul(hash ^ value, 16777619) >>> 0;
  let tag = "";
  for (let i = 0; i < 6; i++) {
    tag += String.fromCharCode(65 + (hash % 26));
    hash = Math.floor(hash / 26) + i * 7919;
  }
  return tag;
}

const MAX_BFCHAR_ENTRIES = 100;

export function hexOf(value: number, digits: number): string {
  return value.toString(16).toUpperCase().padStart(digits, "0");
}

/** The ToUnicode CMap of codes in rising order, each written with so many digits. */
export function toUnicodeMap(entries: readonly (readonly [code: number, char: string])[], digits: 2 | 4): string {
  const lines = entries.map(([code, char]) => {
    const units = unicodeTextOf(char)
      .split("")
      .map((unit) => hexOf(unit.charCodeAt(0), 4));
    return `<${hexOf(code, digits)}> <${units.join("")}>`;
  });
  const blocks: string[] = [];
  for (let i = 0; i < lines.length; i += MAX_BFCHAR_ENTRIES) {
    const block = lines.slice(i, i + MAX_BFCHAR_ENTRIES);
    blocks.push(`${block.length} beginbfchar`, ...block, "endbfchar");
  }
  return [
    "/CIDInit /ProcSet findresource begin",
    "12 dict begin",
    "begincmap",
    "/CIDSystemInfo << /Registry (Adobe) /Ordering (UCS) /Supplement 0 >> def",
    "/CMapName /Adobe-Identity-UCS def",
    "/CMapType 2 def",
    "1 begincodespacerange",
    `<${"0".repeat(digits)}> <${"F".repeat(digits)}>`,
    "endcodespacerange",
    ...blocks,
    "endcmap",
    "CMapName currentdict /CMap defineresource pop",
    "end",
    "end",
  ].join("\n");
}

/**
 * The text that the character of a glyph stands for. That of a ligature of right-to-left letters comes last character
 * first, since readers turn the text of a line drawn in that direction around.
 */
export function unicodeTextOf(char: string): string {
  const code = char.codePointAt(0) ?? 0;
  const single = baseOfJoinedCode(code) ?? joinedCodeOf(code);
  if (single !== null) return String.fromCodePoint(single);
  return STACKED_MARK_TEXT.get(code) ?? presentationText(char) ?? char;
}

function presentationText(char: string): string | null {
  if (!/^[\uFB50-\uFDFF\uFE70-\uFEFC]$/.test(char)) return null;
  const text = PRESENTATION_TEXT_OVERRIDES.get(char) ?? char.normalize("NFKC");
  return /^[\u0600-\u06FF]+$/.test(text) ? [...text].reverse().join("") : null;
}

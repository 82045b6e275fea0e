import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { PdfDict } from "@quorvel/pdf/objects/syntax/pdfValue";
import { cffCids, cffOrdering, readOpenTypeCff, tryParseCff } from "../../programs/cff/readCff";
import type { CidCMap } from "../cmaps/cidCMap";
import { orderingUnicodeMap } from "../cmaps/cmapFiles";
import { readCmapTable } from "../cmaps/cmapTable";
import { readVerticalForms, type VerticalForms, verticalGlyph } from "../vertical-and-cjk/verticalForms";
import { readFontStream } from "./fontCache";
import type { TrueTypeFile } from "./fontPrograms";

const MAX_CFF_BYTES = 4_194_304;
const MAX_CODES = 65_536;
const FIRST_CHARACTER = 32;
const MAX_GLYPH = 0xffff;

/** Which codes a font program is searched for. */
export interface CodeSearch {
  readonly cmap: CidCMap;
  /** `forms`: only characters that have a vertical form, with its code. */
  readonly writing: "horizontal" | "vertical" | "forms";
}

type CodeMap = Map<number, number>;

const largestCode = ({ bytes }: CidCMap) => 256 ** bytes - 1;

/** The lowest code of each CID. */
function codesByCid(cmap: CidCMap): CodeMap {
  const codes: CodeMap = new Map();
  for (let code = 0; code <= largestCode(cmap); code++) {
    const cid = cmap.cids.get(code);
    if (cid !== undefined && !codes.has(cid)) codes.set(cid, code);
  }
  return codes;
}

/** The characters of the basic plane from the space on, surrogates aside. */
export function* basicPlane(): Generator<number> {
  for (let character = FIRST_CHARACTER; character < 0xd800; character++) yield character;
  for (let character = 0xe000; character <= 0xffff; character++) yield character;
}

interface GlyphSource {
  /** 0 or less for none. */
  readonly glyphFor: (character: number) => number;
  readonly cidOf: (glyph: number) => number | undefined;
  readonly forms: VerticalForms | null;
}

/** Adds the codes of the glyphs that a program gives its characters. Only vertical forms replace what is there. */
function addGlyphCodes(codes: CodeMap, { cmap, writing }: CodeSearch, source: GlyphSource): void {
  const byCid = codesByCid(cmap);
  const codeOf = (glyph: number) => byCid.get(source.cidOf(glyph) ?? -1);
  for (const character of basicPlane()) {
    if (codes.size >= MAX_CODES) return;
    const glyph = source.glyphFor(character);
    if (glyph <= 0) continue;
    const form = source.forms ? verticalGlyph(character, glyph, source.forms) : glyph;
    const formCode = form === glyph ? undefined : codeOf(form);
    const isDone = writing === "forms" || codes.has(character);
    const code = formCode ?? (isDone ? undefined : codeOf(glyph));
    if (code !== undefined) codes.set(character, code);
  }
}

/** The code of each character in a CIDFont with a TrueType program. */
export function trueTypeCodeMap(
  objects: PdfObjects,
  cidFont: PdfDict,
  program: TrueTypeFile | null,
  search: CodeSearch,
): CodeMap {
  const codes: CodeMap = new Map();
  if (!program) return codes;
  addGlyphCodes(codes, search, {
    glyphFor: program.font.glyphFor,
    cidOf: glyphToCid(objects, cidFont),
    forms: search.writing === "horizontal" ? null : readVerticalForms(program.bytes),
  });
  return codes;
}

/** The CID of a glyph: the lowest one that `CIDToGIDMap` sends to it, or the same number without such a map. */
function glyphToCid(objects: PdfObjects, cidFont: PdfDict): (glyph: number) => number | undefined {
  const map = cidFont.entries.get("CIDToGIDMap");
  if (!objects.dict(map)?.stream) return (glyph) => glyph;
  const bytes = readFontStream(objects, map) ?? new Uint8Array(0);
  const cids = new Map<number, number>();
  for (let cid = 0; 2 * cid + 1 < bytes.length && cid <= MAX_GLYPH; cid++) {
    const glyph = (bytes[2 * cid] << 8) | bytes[2 * cid + 1];
    if (glyph > 0 && !cids.has(glyph)) cids.set(glyph, cid);
  }
  return (glyph) => cids.get(glyph);
}

/** Gives the CID of a code that is itself a character in UTF-16. */
export function cidToGidResolver(
  objects: PdfObjects,
  cidFont: PdfDict,
  { font }: TrueTypeFile,
): (code: number) => number | undefined {
  const cidOf = glyphToCid(objects, cidFont);
  return (code) => {
    const glyph = font.glyphFor(characterOfCode(code));
    return glyph > 0 ? cidOf(glyph) : undefined;
  };
}

function characterOfCode(code: number): number {
  return code > 0xffff ? String.fromCharCode(code >>> 16, code & 0xffff).codePointAt(0)! : code;
}

/**
 * The code of each character in a CIDFont with a CFF program. `hasUnicodeNames`: the encoding's codes are the
 * characters themselves.
 */
export function cffCodeMap(
  objects: PdfObjects,
  descriptor: PdfDict,
  search: CodeSearch,
  hasUnicodeNames: boolean,
): CodeMap {
  const codes: CodeMap = new Map();
  const file = readFontStream(objects, descriptor.entries.get("FontFile3"), true);
  if (!file) return codes;
  const openType = readOpenTypeCff(file, readCmapTable);
  const cff = openType?.cff ?? file;
  if (cff.length > MAX_CFF_BYTES) return codes;

  const { cmap, writing } = search;
  const ordering = cffOrdering(cff);
  const cids = ordering === null ? null : cffCids(cff);
  if (writing !== "forms") {
    addCharacterCodes(codes, cmap, ordering === null ? tryParseCff(cff) : orderingUnicodeMap(ordering));
    if (hasUnicodeNames) addSameCodes(codes, cmap, new Set(cids));
  }
  const wantsGlyphs = writing !== "horizontal" || codes.size === 0;
  if (openType && wantsGlyphs && (ordering === null || cids)) {
    addGlyphCodes(codes, search, {
      glyphFor: openType.glyphFor,
      cidOf: (glyph) => (cids ? cids[glyph] : glyph),
      forms: writing === "horizontal" ? null : readVerticalForms(file),
    });
  }
  return codes;
}

/** Adds the lowest code of each character that a CID stands for. */
function addCharacterCodes(codes: CodeMap, cmap: CidCMap, characters: ReadonlyMap<number, number> | null): void {
  for (let code = 0; characters && code <= largestCode(cmap); code++) {
    const character = characters.get(cmap.cids.get(code) ?? -1);
    if (character !== undefined && !codes.has(character)) codes.set(character, code);
  }
}

/** Maps each character to the code of the same number, wherever the program has its CID. */
function addSameCodes(codes: CodeMap, cmap: CidCMap, cids: ReadonlySet<number>): void {
  for (let code = FIRST_CHARACTER; code <= largestCode(cmap); code++) {
    if (cids.has(cmap.cids.get(code) ?? -1)) codes.set(code, code);
  }
}

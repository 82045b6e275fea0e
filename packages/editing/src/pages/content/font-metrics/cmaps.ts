/** Character codes of shown strings: how a CMap cuts a string into codes, and what each code stands for. */

import { IDENTITY_CMAPS, isCMapFileName } from "@quorvel/fonts/pdf-fonts/cmaps/cmapFileNames";
import { type CMapValue, hexNumber, readCMapProgram } from "@quorvel/fonts/pdf-fonts/cmaps/cmapProgram";
import type { CMapUnicodeTable, Codespace } from "@quorvel/fonts/pdf-fonts/cmaps/unicodeTable";
import { PDFDict, type PDFDocument, PDFHexString, PDFStream, PDFString } from "@quorvel/pdf/library/pdfLibrary";
import { lookupEntry, resolvedItems, resolveName } from "../../frame/resolvedValues";

interface CidRange {
  readonly low: number;
  readonly high: number;
  readonly cid: number;
  readonly bytes: number;
}

export interface CMapTables {
  readonly codespaces: readonly Codespace[];
  readonly unicode: ReadonlyMap<number, string>;
  readonly cids: ReadonlyMap<number, number>;
  readonly cidRanges: readonly CidRange[];
  /** The CMap that this one continues; it is not read here. */
  readonly uses: string | null;
}

/** One character code of a shown string. */
export interface CharCode {
  readonly code: number;
  /** Where its first byte stands in the string. */
  readonly offset: number;
  readonly length: number;
}

export type CjkOrdering = "Japan1" | "GB1" | "CNS1" | "Korea1";

export interface NeededCMap {
  readonly name: string;
  readonly ordering: CjkOrdering | null;
}

const MAX_RANGE_CODES = 65_536;
/** Many ranges may each be that long. */
const MAX_MAPPED_CODES = 1_048_576;
const MAX_NEEDED_CMAPS = 16;
const MAX_EXAMINED_OBJECTS = 200_000;

/** CMaps whose codes are UTF-16. */
const UNICODE_CMAP = /^Uni[A-Za-z\d]+-(?:UCS2|UTF16)(?:-HW)?-[HV]$/;

export function isUnicodeCMap(name: string): boolean {
  return UNICODE_CMAP.test(name);
}

/** Reads a CMap program. A code that is mapped twice keeps the later text or CID. */
export function parseCMap(bytes: Uint8Array): CMapTables {
  const codespaces: Codespace[] = [];
  const unicode = new Map<number, string>();
  const cids = new Map<number, number>();
  const cidRanges: CidRange[] = [];
  const { entries, uses } = readCMapProgram(bytes);
  let left = MAX_MAPPED_CODES;
  for (const { section, codes, value } of entries) {
    const first = hexNumber(codes[0]);
    const length = codes[0].length / 2;
    if (section === "codespacerange") {
      if (value.kind === "string") codespaces.push({ bytes: length, low: first, high: hexNumber(value.digits) });
    } else if (section === "bfchar") {
      const text = value.kind === "name" ? value.name : textAfter(value, 0);
      if (text !== null) unicode.set(first, text);
    } else if (section === "bfrange") {
      const count = Math.min(hexNumber(codes[1]) - first + 1, MAX_RANGE_CODES, left);
      for (let step = 0; step < count; step++) {
        const text = value.kind === "list" ? textAfter(value.items[step], 0) : textAfter(value, step);
        if (text !== null) unicode.set(first + step, text);
      }
      left -= Math.max(count, 0);
    } else if (value.kind === "number") {
      if (section === "cidchar") cids.set(first, value.value);
      else cidRanges.push({ low: first, high: hexNumber(codes[1]), cid: value.value, bytes: length });
    }
  }
  return { codespaces, unicode, cids, cidRanges, uses };
}

/** The text that stands so many steps behind one in UTF-16. */
function textAfter(value: CMapValue | undefined, steps: number): string | null {
  if (value?.kind !== "string") return null;
  const { digits } = value;
  const units: number[] = [];
  for (let at = 0; at < digits.length; at += 4) units.push(Number.parseInt(digits.slice(at, at + 4), 16));
  for (let at = units.length - 1, carry = steps; at >= 0 && carry > 0; at--) {
    carry += units[at];
    units[at] = carry & 0xffff;
    carry >>= 16;
  }
  return String.fromCharCode(...units);
}

function codeOf(bytes: Uint8Array): number {
  return bytes.reduce((code, byte) => code * 256 + byte, 0);
}

/** Cuts a string into codes; without codespaces each byte is one. Bytes that fit none become codes as well. */
export function splitCharCodes(bytes: Uint8Array, codespaces: readonly Codespace[]): CharCode[] {
  if (codespaces.length === 0) return Array.from(bytes, (code, offset) => ({ code, offset, length: 1 }));
  const widths = [...new Set(codespaces.map((space) => Math.max(space.bytes, 1)))].sort((a, b) => a - b);
  const codes: CharCode[] = [];
  for (let offset = 0; offset < bytes.length; offset += codes.at(-1)!.length) {
    const left = bytes.length - offset;
    const fits = (width: number) => {
      const code = codeOf(bytes.subarray(offset, offset + width));
      return (
        width <= left && codespaces.some((space) => space.bytes === width && space.low <= code && code <= space.high)
      );
    };
    const length = widths.find(fits) ?? Math.min(widths[0], left);
    codes.push({ code: codeOf(bytes.subarray(offset, offset + length)), offset, length });
  }
  return codes;
}

export function cidForCode(tables: CMapTables | null, code: number): number {
  const single = tables?.cids.get(code);
  if (single !== undefined) return single;
  const range = tables?.cidRanges.find(({ low, high }) => low <= code && code <= high);
  return range ? range.cid + code - range.low : code;
}

/** The predefined CMaps that were fetched, by document. */
const documentCMaps = new WeakMap<PDFDocument, Map<string, CMapUnicodeTable>>();

/** Null takes a CMap away. Fonts that were read before keep what they saw. */
export function registerDocumentCMap(document: PDFDocument, name: string, cmap: CMapUnicodeTable | null): void {
  const known = documentCMaps.get(document) ?? new Map<string, CMapUnicodeTable>();
  documentCMaps.set(document, known);
  if (cmap) known.set(name, cmap);
  else known.delete(name);
}

export function documentCMap(document: PDFDocument, name: string): CMapUnicodeTable | null {
  return documentCMaps.get(document)?.get(name) ?? null;
}

/** The predefined CMaps that the fonts of a document name and that nobody has registered yet. */
export function listNeededCMaps(document: PDFDocument): NeededCMap[] {
  const needed = new Map<string, NeededCMap>();
  let examined = 0;
  for (const [, object] of document.context.enumerateIndirectObjects()) {
    if (needed.size === MAX_NEEDED_CMAPS || ++examined > MAX_EXAMINED_OBJECTS) break;
    const font = object instanceof PDFStream ? object.dict : object;
    if (!(font instanceof PDFDict) || resolveName(document, lookupEntry(font, "Subtype")) !== "Type0") continue;
    const name = resolveName(document, lookupEntry(font, "Encoding"));
    if (name === undefined || needed.has(name) || documentCMap(document, name)) continue;
    if (IDENTITY_CMAPS.has(name) || isUnicodeCMap(name) || !isCMapFileName(name)) continue;
    needed.set(name, { name, ordering: fontOrdering(document, font) ?? cjkOrderingForCMap(name) });
  }
  return [...needed.values()];
}

/** What a composite font, or the font inside it, says of its character collection. */
function fontOrdering(document: PDFDocument, font: PDFDict): CjkOrdering | null {
  const [descendant] = resolvedItems(document, lookupEntry(font, "DescendantFonts"));
  return descendant instanceof PDFDict ? cjkOrderingOf(descendant) : null;
}

export function cjkOrderingOf(descendant: PDFDict): CjkOrdering | null {
  const system = lookupEntry(descendant, "CIDSystemInfo");
  const ordering = system instanceof PDFDict ? lookupEntry(system, "Ordering") : undefined;
  const isText = ordering instanceof PDFString || ordering instanceof PDFHexString;
  const text = isText ? ordering.decodeText() : null;
  return CJK_PREFIXES.find(([name]) => name === text)?.[0] ?? null;
}

/** The beginnings of the names of each collection's CMaps. */
const CJK_PREFIXES: readonly (readonly [CjkOrdering, RegExp])[] = [
  ["Japan1", /^(?:78|83pv|90ms|90pv|Add|Ext|NWP|RKSJ|Hankaku|Hiragana|Katakana|Roman|WP-Symbol)/],
  ["GB1", /^GB/],
  ["CNS1", /^(?:B5|ETen|HKscs|CNS|HKdla|HKgccs|HKm314|HKm471|ETHK)/],
  ["Korea1", /^KSC/],
];

/** The collection that a CMap's name tells of. */
export function cjkOrderingForCMap(name: string): CjkOrdering | null {
  return CJK_PREFIXES.find(([, prefixes]) => prefixes.test(name))?.[0] ?? null;
}

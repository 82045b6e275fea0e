/*
 * Turns the bytes of a composite font's strings into CIDs. The font's encoding is either a name,
 * which leads to the identity map or a loaded predefined table, or an embedded CMap, which may go
 * on from one named parent. Both end up as a CidMap: its code spaces cut the bytes into codes, and
 * cidOf looks each code up. Whatever can't be followed ends in refuseVector, which doesn't return.
 * Predefined tables must have been loaded before cidReading is called.
 */
import { entryOf, nameEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { type CMapTables, parseCMap, splitCharCodes } from "@quorvel/editing/pages/content/font-metrics/cmaps";
import { readStreamBytes } from "@quorvel/editing/pages/content/streams/streamBytes";
import type { Codespace } from "@quorvel/fonts/pdf-fonts/cmaps/unicodeTable";
import { type PDFDict, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { predefinedCids } from "../cjk/documentCMaps";
import { refuseVector } from "../vectorLimits";

const SPACE = 32;
const MAX_CMAP_BYTES = 1_048_576;
/** As far as a program tells its own writing mode. */
const MAX_HEAD_BYTES = 4096;
const MAX_ENTRIES = 200_000;
const MAX_CODESPACES = 256;

export interface ReadCid {
  readonly cid: number;
  readonly isSpace: boolean;
}

/** How the strings of a composite font are read. */
interface VectorCidReading {
  readonly isVertical: boolean;
  /** Refuses a code that stands for no glyph. */
  read(bytes: Uint8Array): ReadCid[];
}

/** From a code and its length in bytes to a CID. */
interface CidMap {
  readonly codespaces: readonly Codespace[];
  cidOf(code: number, length: number): number | undefined;
}

const IDENTITY: CidMap = {
  codespaces: [{ bytes: 2, low: 0, high: 0xffff }],
  cidOf: (code, length) => (length === 2 ? code : undefined),
};

export function cidReading(font: PDFDict): VectorCidReading {
  const encoding = entryOf(font, "Encoding");
  const program = encoding instanceof PDFStream ? embeddedMap(encoding) : null;
  const name = nameEntry(font, "Encoding") ?? "";
  const { codespaces, cidOf } = program ?? namedMap(name, "a font encoding this writer cannot map");
  // An embedded map decides for itself, even when it says false. For a named one the ending
  // counts: "Identity-V" and plain "V" are vertical.
  return {
    isVertical: program?.isVertical ?? /(?:^|-)V$/.test(name),
    read: (bytes) =>
      splitCharCodes(bytes, codespaces).flatMap(({ code, length }) => {
        if (codespaces === IDENTITY.codespaces && length < 2) return []; // half a code at the end
        // CID 0 is a valid result and passes; only undefined is refused.
        const cid = cidOf(code, length) ?? refuseVector("a character that its font lacks");
        // A two-byte code 0x0020 is not a space here, so word spacing does not widen it.
        return [{ cid, isSpace: length === 1 && code === SPACE }];
      }),
  };
}

function namedMap(name: string, unknown: string): CidMap {
  if (name === "Identity-H" || name === "Identity-V") return IDENTITY;
  const cids = predefinedCids(name);
  if (cids === "unknown") refuseVector(unknown);
  if (cids === "missing") refuseVector("a predefined CMap whose table is not loaded");
  return { codespaces: cids.codespaces, cidOf: (code) => cids.cids.get(code) };
}

function embeddedMap(stream: PDFStream): CidMap & { readonly isVertical: boolean } {
  const used = entryOf(stream.dict, "UseCMap");
  const usedName = nameEntry(stream.dict, "UseCMap");
  // A parent given as anything but a name, such as a stream, is not followed.
  if (used !== undefined && usedName === null) refuseVector("a CMap that uses another CMap");
  const bytes = readStreamBytes(stream, MAX_CMAP_BYTES);
  if (!bytes) refuseVector("a CMap that cannot be decoded");
  const tables = parseCMap(bytes);
  if (tables.cids.size + tables.cidRanges.length > MAX_ENTRIES || tables.codespaces.length > MAX_CODESPACES) {
    refuseVector("a CMap with too many entries");
  }
  // The dictionary's name wins over the one that the program uses. The parent is looked up by name
  // only, so the chain of embedded maps ends here.
  const parentName = usedName ?? tables.uses;
  const parent = parentName === null ? null : namedMap(parentName, "a CMap that uses another CMap");
  const codespaces = [...tables.codespaces, ...(parent?.codespaces ?? [])];
  if (codespaces.length === 0 || codespaces.some((space) => space.bytes < 1 || space.bytes > 4)) {
    refuseVector("a CMap with no code space this writer can read");
  }
  const isVertical =
    numberEntry(stream.dict, "WMode") === 1 || /\/WMode\s+1\b/.test(latin1Text(bytes.subarray(0, MAX_HEAD_BYTES)));
  return { codespaces, isVertical, cidOf: cidFinder(tables, parent) };
}

/** The map's own entries count before those of the one it goes on from. */
function cidFinder({ cids, cidRanges }: CMapTables, parent: CidMap | null): CidMap["cidOf"] {
  // Ranges are searched one by one, so results are kept, misses too, which is why has is asked and
  // not get. The key holds the length because 0x20 as one byte and as two bytes are different
  // codes.
  const known = new Map<string, number | undefined>();
  const find = (code: number, length: number) => {
    const single = cids.get(code);
    if (single !== undefined) return single;
    const range = cidRanges.find(({ low, high, bytes }) => bytes === length && low <= code && code <= high);
    // In a range from 0x20 that starts at CID 1, code 0x41 gives 1 + 65 - 32 = 34.
    return range ? range.cid + code - range.low : parent?.cidOf(code, length);
  };
  return (code, length) => {
    const key = `${length} ${code}`;
    if (!known.has(key)) known.set(key, find(code, length));
    return known.get(key);
  };
}

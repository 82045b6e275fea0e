import { isCount } from "@quorvel/core/isCount";
import { lastIndexOf } from "../syntax/byteSearch";
import { Lexer } from "../syntax/lexer";
import { Parser } from "../syntax/parser";
import { isDictValue, MAX_OBJECT_NUMBER, type PdfDict } from "../syntax/pdfValue";
import { visitRows } from "./crossReferenceRows";
import { arrayOf, decodeOwnStream, numberOf, parseAt } from "./lookup";
import type { ReaderState, XrefEntry } from "./readerState";

const MAX_XREF_SECTIONS = 256;

/** "startxref" must start this near to the end of the file. */
const STARTXREF_WINDOW = 4096;
/** The least that an entry of a classic table takes up. */
const TABLE_ENTRY_BYTES = 18;
/** What an entry of a cross-reference stream costs of the work budget: a few bytes of the file can hold thousands. */
const ROW_WORK = 32;

interface Section {
  readonly trailer: PdfDict | null;
  readonly entries: Map<number, XrefEntry>;
  /** False when an entry or more couldn't be read. */
  readonly isWhole: boolean;
}

/** Reads the cross-reference sections from the newest to the oldest, and the newest one's trailer. */
export function readCrossReferences(state: ReaderState): void {
  const seen = new Set<number>();
  let isWhole = true;
  let offset = startOffset(state);
  while (offset !== undefined && !seen.has(offset) && seen.size < MAX_XREF_SECTIONS) {
    seen.add(offset);
    const { trailer, entries, isWhole: isSectionWhole } = readSection(state, offset);
    isWhole = addHybridEntries(state, trailer, entries) && isSectionWhole && isWhole;
    state.xref = mergeEntries(state.xref, entries);
    state.trailer ??= trailer;
    if (!trailer) return;
    const previous = trailer.entries.get("Prev") ?? 0; // 0 is the file's header: some writers mean "none"
    state.isChainWhole = isWhole && previous === 0;
    offset = previous === 0 ? undefined : integerFrom(previous);
  }
}

function startOffset({ bytes, work }: ReaderState): number | undefined {
  const keyword = lastIndexOf(bytes, "startxref", STARTXREF_WINDOW);
  if (keyword < 0) return undefined;
  const token = new Lexer(bytes, keyword + "startxref".length, bytes.length, work).token();
  return token?.kind === "int" ? token.n : undefined;
}

/** The stream that a table names lists objects which the table marks as free for the sake of old readers. */
function addHybridEntries(state: ReaderState, trailer: PdfDict | null, entries: Map<number, XrefEntry>): boolean {
  const offset = integerFrom(trailer?.entries.get("XRefStm"));
  if (offset === undefined) return true;
  const hybrid = readSection(state, offset);
  for (const [num, entry] of hybrid.entries) {
    if (!isFree(entries.get(num))) continue;
    // Old readers are told that it is free. A newer section may still hold it otherwise.
    if (entries.has(num) && !isFree(entry) && !state.xref.has(num)) state.disputed.set(num, `free beside ${offset}`);
    entries.set(num, entry);
  }
  return hybrid.isWhole;
}

function isFree(entry: XrefEntry | undefined): boolean {
  return !entry || (entry.kind === "offset" && entry.offset <= 0);
}

/** Newer entries win, free ones too. The smaller map is moved into the larger one. */
function mergeEntries(newer: Map<number, XrefEntry>, older: Map<number, XrefEntry>): Map<number, XrefEntry> {
  if (older.size > newer.size) {
    for (const [num, entry] of newer) older.set(num, entry);
    return older;
  }
  for (const [num, entry] of older) {
    if (!newer.has(num)) newer.set(num, entry);
  }
  return newer;
}

function readSection(state: ReaderState, offset: number): Section {
  const lexer = new Lexer(state.bytes, offset, state.bytes.length, state.work);
  const token = lexer.token();
  return token?.kind === "word" && token.w === "xref" ? readTable(lexer) : readStream(state, offset);
}

function readTable(lexer: Lexer): Section {
  const entries = new Map<number, XrefEntry>();
  let isWhole = true;
  for (;;) {
    const first = lexer.token();
    if (first?.kind === "word" && first.w === "trailer") break;
    const count = lexer.token();
    if (first?.kind !== "int" || count?.kind !== "int") return { trailer: null, entries, isWhole: false };
    isWhole = readSubsection(lexer, entries, first.n, count.n) && isWhole;
  }
  const trailer = new Parser(lexer).value();
  if (!isDictValue(trailer)) return { trailer: null, entries, isWhole: false };
  if (isMisnumbered(trailer, entries)) return { trailer, entries: new Map(), isWhole: false };
  return { trailer, entries, isWhole };
}

/** The oldest table lists object 0, which is free. Some writers number it 1, and so every other object one too high. */
function isMisnumbered(trailer: PdfDict, entries: ReadonlyMap<number, XrefEntry>): boolean {
  return !trailer.entries.has("Prev") && !entries.has(0) && entries.has(1) && isFree(entries.get(1));
}

/**
 * False when an entry couldn't be read, or less of it than all programs need. Where it is no entry at all, the lexer then
 * stands before it.
 */
function readSubsection(lexer: Lexer, entries: Map<number, XrefEntry>, first: number, count: number): boolean {
  const room = Math.floor((lexer.end - lexer.pos) / TABLE_ENTRY_BYTES);
  let isWhole = count <= room;
  for (let num = first; num < first + Math.min(count, room); num++) {
    const start = lexer.pos;
    const row = num <= MAX_OBJECT_NUMBER ? (lexer.tableRow() ?? looseRow(lexer)) : null;
    if (!row) {
      lexer.pos = start;
      return false;
    }
    const { offset, gen, isUsed } = row;
    if (isUsed === null) isWhole = false;
    if (entries.has(num)) continue;
    if (isUsed === false) entries.set(num, { kind: "offset", offset: -1, gen });
    else if (isUsed && offset > 0) entries.set(num, { kind: "offset", offset, gen });
  }
  return isWhole;
}

/** However it is written. Of one with another letter nobody knows whether it is in use. */
function looseRow(lexer: Lexer) {
  const [offset, gen, kind] = [lexer.token(), lexer.token(), lexer.token()];
  if (offset?.kind !== "int" || gen?.kind !== "int" || kind?.kind !== "word") return null;
  return { offset: offset.n, gen: gen.n, isUsed: kind.w === "n" ? true : kind.w === "f" ? false : null };
}

function readStream(state: ReaderState, offset: number): Section {
  const entries = new Map<number, XrefEntry>();
  const trailer = parseAt(state, offset)?.value;
  if (!isDictValue(trailer) || !trailer.stream || !trailer.entries.has("W")) {
    return { trailer: null, entries, isWhole: false };
  }
  const isWhole = readRows(state, trailer, entries);
  return { trailer, entries, isWhole };
}

/** False when rows are missing or can't be used. */
function readRows(state: ReaderState, trailer: PdfDict, entries: Map<number, XrefEntry>): boolean {
  const { work } = state;
  const data = decodeOwnStream(state, trailer);
  const most = Math.floor(work.left / ROW_WORK);
  return (
    data !== null &&
    visitRows(data, numbersIn(state, trailer, "W"), rangesOf(state, trailer), most, (num, type, second, third) => {
      work.left -= ROW_WORK;
      const entry = num <= MAX_OBJECT_NUMBER && !entries.has(num) ? entryOf(type, second, third) : undefined;
      if (entry) entries.set(num, entry);
    })
  );
}

function numbersIn(state: ReaderState, { entries }: PdfDict, key: string): number[] {
  const list = arrayOf(state, entries.get(key)) ?? [];
  return list.map((member) => numberOf(state, member)).filter((number) => number !== undefined);
}

/** First numbers and counts, in turn. */
function rangesOf(state: ReaderState, trailer: PdfDict): number[] {
  const ranges = numbersIn(state, trailer, "Index");
  return ranges.length >= 2 ? ranges : [0, integerFrom(trailer.entries.get("Size")) ?? 0];
}

function entryOf(type: number, second: number, third: number): XrefEntry | undefined {
  if (type === 0) return { kind: "offset", offset: -1, gen: third };
  if (type === 1) return { kind: "offset", offset: second, gen: third };
  return type === 2 ? { kind: "stream", stream: second, index: third } : undefined;
}

function integerFrom(value: unknown): number | undefined {
  return isCount(value) ? value : undefined;
}

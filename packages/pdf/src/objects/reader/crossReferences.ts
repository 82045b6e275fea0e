import { isDictValue, Lexer, lastIndexOf, MAX_OBJECT_NUMBER, Parser, type PdfDict } from "../syntax";
import { arrayOf, decodeStream, numberOf, parseAt } from "./lookup";
import type { ReaderState, XrefEntry } from "./state";

export const MAX_XREF_SECTIONS = 256;

/** "startxref" must start this near to the end of the file. */
const STARTXREF_WINDOW = 4096;
/** The least that an entry of a classic table takes up. */
const TABLE_ENTRY_BYTES = 18;
const MAX_FIELD_WIDTH = 8;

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
    if (isFree(entries.get(num))) entries.set(num, entry);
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

/** False when fewer entries than announced could be read; the lexer then stands before the one that couldn't. */
function readSubsection(lexer: Lexer, entries: Map<number, XrefEntry>, first: number, count: number): boolean {
  const room = Math.floor((lexer.end - lexer.pos) / TABLE_ENTRY_BYTES);
  for (let num = first; num < first + Math.min(count, room); num++) {
    const start = lexer.pos;
    const [offset, gen, kind] = [lexer.token(), lexer.token(), lexer.token()];
    if (offset?.kind !== "int" || gen?.kind !== "int" || kind?.kind !== "word" || num > MAX_OBJECT_NUMBER) {
      lexer.pos = start;
      return false;
    }
    if (entries.has(num)) continue;
    if (kind.w === "f") entries.set(num, { kind: "offset", offset: -1, gen: gen.n });
    else if (kind.w === "n" && offset.n > 0) entries.set(num, { kind: "offset", offset: offset.n, gen: gen.n });
  }
  return count <= room;
}

function readStream(state: ReaderState, offset: number): Section {
  const entries = new Map<number, XrefEntry>();
  const trailer = parseAt(state, offset)?.value;
  if (!isDictValue(trailer) || !trailer.stream || !trailer.entries.has("W")) {
    return { trailer: null, entries, isWhole: false };
  }
  const data = decodeStream(state, trailer);
  const widths = numbersIn(state, trailer, "W");
  const isUsable = widths.length >= 3 && widths.every((width) => isCount(width) && width <= MAX_FIELD_WIDTH);
  const isWhole = data !== null && isUsable && readRows(state, data, widths, rangesOf(state, trailer), entries);
  return { trailer, entries, isWhole };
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

/** False when rows are missing or can't be used. */
function readRows(
  state: ReaderState,
  data: Uint8Array,
  [typeWidth, secondWidth, thirdWidth]: number[],
  ranges: readonly number[],
  entries: Map<number, XrefEntry>,
): boolean {
  const rowBytes = typeWidth + secondWidth + thirdWidth;
  // A file can't hold more objects than bytes: more rows than that are there to fill the memory.
  const rows = rowBytes === 0 ? 0 : Math.min(Math.floor(data.length / rowBytes), state.bytes.length);
  let row = 0;
  for (let i = 0; i + 1 < ranges.length; i += 2) {
    const [first, count] = [ranges[i], ranges[i + 1]];
    if (!isCount(first) || !isCount(count)) return false;
    for (let num = first; num < first + count && num <= MAX_OBJECT_NUMBER; num++, row++) {
      if (row >= rows) return false;
      const at = row * rowBytes;
      const type = typeWidth === 0 ? 1 : fieldAt(data, at, typeWidth);
      const second = fieldAt(data, at + typeWidth, secondWidth);
      const entry = entryOf(type, second, fieldAt(data, at + typeWidth + secondWidth, thirdWidth));
      if (entry && !entries.has(num)) entries.set(num, entry);
    }
  }
  return true;
}

function entryOf(type: number, second: number, third: number): XrefEntry | undefined {
  if (type === 0) return { kind: "offset", offset: -1, gen: third };
  if (type === 1) return { kind: "offset", offset: second, gen: third };
  return type === 2 ? { kind: "stream", stream: second, index: third } : undefined;
}

function fieldAt(data: Uint8Array, at: number, width: number): number {
  let field = 0;
  for (let i = at; i < at + width; i++) field = field * 256 + data[i];
  return field;
}

function integerFrom(value: unknown): number | undefined {
  return isCount(value) ? value : undefined;
}

function isCount(value: unknown): value is number {
  return typeof value === "number" && Number.isInteger(value) && value >= 0;
}

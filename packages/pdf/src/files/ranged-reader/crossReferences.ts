import { joinBytes } from "@quorvel/core/bytes";
import { isCount } from "@quorvel/core/isCount";
import { visitRows } from "../../objects/reader/crossReferenceRows";
import { PdfObjects } from "../../objects/reader/pdfObjects";
import { indexOf } from "../../objects/syntax/byteSearch";
import { Lexer } from "../../objects/syntax/lexer";
import { isDictValue, MAX_OBJECT_NUMBER, type PdfDict, type PdfValue } from "../../objects/syntax/pdfValue";
import { latin1Text } from "../../objects/syntax/text";
import { parseLoneValue, writeMinimalPdf } from "../page-extract/minimalPdf";
import { type RangedEntry, type RangedReaderState, readRange } from "./rangedReaderState";

const FIRST_READ_BYTES = 65_536;
/** What stands behind a stream's data, with room for its line ends. */
const STREAM_END_BYTES = 16;

/** How many times the entries that are kept may be read in all: a long chain of sections can repeat them without end. */
const MAX_REPEATS = 4;

interface SectionEntries {
  readonly entries: Map<number, RangedEntry>;
  /** False when one or more couldn't be read. */
  readonly isWhole: boolean;
}

interface Section extends SectionEntries {
  readonly trailer: PdfDict;
}

/** Reads the cross-reference sections from the newest, at `start`, back, and the newest one's trailer. */
export async function fetchCrossReferences(state: RangedReaderState, start: number): Promise<void> {
  const { limits, source } = state;
  const fetchedBefore = state.fetchedBytes;
  const readSection = (offset: number) =>
    sectionAt(state, offset, limits.maxXrefBytes - (state.fetchedBytes - fetchedBefore));
  const isInside = (offset: unknown): offset is number => isCount(offset) && offset < source.length;
  const seen = new Set<number>();
  const starts = [source.length];
  let isWhole = true;
  let entriesLeft = MAX_REPEATS * limits.maxEntries;
  let offset: PdfValue | undefined = start;

  for (let count = 0; isInside(offset) && !seen.has(offset); count++) {
    seen.add(offset);
    const isWithinBounds = count < limits.maxSections && entriesLeft > 0;
    const section: Section | null = isWithinBounds ? await readSection(offset) : null;
    if (!section) {
      isWhole = false;
      break;
    }
    state.trailer ??= section.trailer;
    const hybridOffset = section.trailer.entries.get("XRefStm");
    if (isInside(hybridOffset) && !seen.has(hybridOffset)) {
      seen.add(hybridOffset);
      const hybrid = await readSection(hybridOffset);
      if (hybrid) fillFreeNumbers(section.entries, hybrid.entries);
      isWhole &&= hybrid?.isWhole ?? false;
    }
    isWhole &&= section.isWhole;
    entriesLeft -= section.entries.size;
    addEntries(state, section.entries, starts);
    offset = section.trailer.entries.get("Prev") || undefined; // 0 is the file's header: some writers mean "none"
  }
  const hasEnded = offset === undefined || seen.has(offset as number);
  state.isIndexWhole = isWhole && hasEnded && state.entries.size < limits.maxEntries;
  state.starts = Float64Array.from([...starts, ...seen]).sort();
}

/** A table marks objects as free for the sake of old readers when only the stream it names lists them. */
function fillFreeNumbers(entries: Map<number, RangedEntry>, hybrid: ReadonlyMap<number, RangedEntry>): void {
  for (const [num, entry] of hybrid) if (!entries.get(num)) entries.set(num, entry);
}

/**
 * The newest section that names a number decides, also when it says that the number is free. Where the bodies of
 * replaced objects stand is kept, so that none of them is taken for a part of the object before it.
 */
function addEntries(state: RangedReaderState, entries: ReadonlyMap<number, RangedEntry>, starts: number[]): void {
  for (const [num, entry] of entries) {
    if (entry && "offset" in entry) starts.push(entry.offset);
    if (state.entries.size < state.limits.maxEntries && !state.entries.has(num)) state.entries.set(num, entry);
  }
}

async function sectionAt(state: RangedReaderState, offset: number, bytesLeft: number): Promise<Section | null> {
  const bytes = await readRange(state, offset, offset + Math.min(FIRST_READ_BYTES, bytesLeft));
  if (!bytes) return null;
  const isTable = /^\s*xref/.test(latin1Text(bytes.subarray(0, 32)));
  return isTable ? readTable(state, offset, bytes, bytesLeft) : readStream(state, offset, bytes, bytesLeft);
}

/** More of the same stretch of the file: `size` bytes from `offset` on. Null when they can't be had. */
async function readOn(
  state: RangedReaderState,
  offset: number,
  bytes: Uint8Array,
  size: number,
): Promise<Uint8Array | null> {
  const more = await readRange(state, offset + bytes.length, offset + size);
  return more && joinBytes([bytes, more]);
}

async function readTable(
  state: RangedReaderState,
  offset: number,
  start: Uint8Array,
  bytesLeft: number,
): Promise<Section | null> {
  let bytes: Uint8Array | null = start;
  let trailerAt = indexOf(bytes, "trailer");
  while (trailerAt < 0 || indexOf(bytes, "startxref", trailerAt) < 0) {
    const size: number = Math.min(2 * bytes.length, bytesLeft);
    bytes = await readOn(state, offset, bytes, size);
    if (!bytes) return null;
    trailerAt = indexOf(bytes, "trailer");
  }
  const trailer = parseLoneValue(bytes.subarray(trailerAt + "trailer".length, indexOf(bytes, "startxref", trailerAt)));
  if (!isDictValue(trailer)) return null;
  const lexer = new Lexer(bytes, indexOf(bytes, "xref") + "xref".length, trailerAt);
  return { trailer, ...tableEntries(lexer, state.limits.maxEntries) };
}

/** Two numbers with a word behind them are an entry, and without one the first number and count of a subsection. */
function tableEntries(lexer: Lexer, maxEntries: number): SectionEntries {
  const entries = new Map<number, RangedEntry>();
  let num = 0;
  let left = 0;
  while (entries.size < maxEntries) {
    const row = left > 0 ? lexer.tableRow() : null;
    if (row) {
      if (!row.isUsed) addEntry(entries, num, null);
      else if (row.offset > 0) addEntry(entries, num, { offset: row.offset, gen: row.gen });
      num += 1;
      left -= 1;
      continue;
    }
    const first = lexer.token();
    if (!first) break;
    const second = lexer.token();
    if (first.kind !== "int" || second?.kind !== "int") return { entries, isWhole: false };
    const behind = lexer.pos;
    const kind = lexer.token();
    if (kind?.kind !== "word") {
      lexer.pos = behind;
      num = first.n;
      left = second.n;
    } else if (left > 0) {
      if (kind.w === "f") addEntry(entries, num, null);
      else if (kind.w === "n" && first.n > 0) addEntry(entries, num, { offset: first.n, gen: second.n });
      num += 1;
      left -= 1;
    }
  }
  return { entries, isWhole: true };
}

function addEntry(entries: Map<number, RangedEntry>, num: number, entry: RangedEntry): void {
  if (num <= MAX_OBJECT_NUMBER && !entries.has(num)) entries.set(num, entry);
}

async function readStream(
  state: RangedReaderState,
  offset: number,
  start: Uint8Array,
  bytesLeft: number,
): Promise<Section | null> {
  const header = /^\s*(\d{1,8})\s+(\d{1,5})\s+obj/.exec(latin1Text(start.subarray(0, 64)));
  if (!header) return null;
  const [num, gen] = [Number(header[1]), Number(header[2])];
  const open = (bytes: Uint8Array) =>
    PdfObjects.open(writeMinimalPdf(new Map([[num, { gen, bytes, wrapped: true }]]), `/Size ${num + 1}`));

  let file = open(start);
  const length = file.dict(file.get(num))?.entries.get("Length");
  const size = isCount(length) ? indexOf(start, "stream") + "stream".length + length + STREAM_END_BYTES : 0;
  if (size > bytesLeft) return null;
  if (size > start.length && offset + start.length < state.source.length) {
    const whole = await readOn(state, offset, start, size);
    if (!whole) return null;
    file = open(whole);
  }
  const dict = file.dict(file.get(num));
  const data = dict?.entries.has("Type") ? file.streamData(dict) : null;
  if (!dict || !data) return null;
  const section = streamEntries(dict, data, state.limits.maxEntries);
  if (!section.isWhole && section.entries.size === 0) return null;
  return { trailer: { kind: "dict", entries: dict.entries }, ...section };
}

function streamEntries({ entries: trailer }: PdfDict, data: Uint8Array, maxEntries: number): SectionEntries {
  const entries = new Map<number, RangedEntry>();
  const [widths, index] = [trailer.get("W"), trailer.get("Index")];
  const ranges = Array.isArray(index) ? index : [0, trailer.get("Size") ?? 0];
  const isWhole = visitRows(data, Array.isArray(widths) ? widths : [], ranges, maxEntries, (num, type, second, gen) => {
    if (type === 0 || (type === 1 && second === 0)) addEntry(entries, num, null);
    else if (type === 1) addEntry(entries, num, { offset: second, gen });
    else if (type === 2) addEntry(entries, num, { stream: second });
  });
  return { entries, isWhole };
}

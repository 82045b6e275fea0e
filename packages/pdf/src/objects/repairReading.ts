import { getObject, isObjectStream, nameOf, objectStream, parseAt, resolve, scannedHeaders } from "./reader/lookup";
import { isReadable, type ReaderState } from "./reader/readerState";
import { indexOf } from "./syntax/byteSearch";
import { Lexer } from "./syntax/lexer";
import { Parser } from "./syntax/parser";
import { isRegular } from "./syntax/pdfCharacters";
import { isDictValue, type PdfDict, type PdfValue } from "./syntax/pdfValue";

/** The most object streams that are opened, and the most of their members that are searched for a catalogue. */
const MAX_REPAIR_STREAMS = 65_536;

const TRAILER = "trailer";

/** Where the objects start that hold the name `needle` ("/Catalog"), in file order; stream data counts too. */
export function holders(state: ReaderState, needle: string): number[] {
  const { offsets } = scannedHeaders(state);
  const found: number[] = [];
  let header = -1;
  for (const at of placesOf(state.bytes, needle)) {
    if (isRegular(state.bytes[at + needle.length])) continue;
    while (header + 1 < offsets.length && offsets[header + 1] <= at) header++;
    if (header >= 0 && offsets[header] !== found.at(-1)) found.push(offsets[header]);
  }
  return found;
}

/**
 * The trailer that the file wrote last, classic or in a cross-reference stream. One without Root is taken only when
 * no other is there: a linearized file ends in such a one, and it doesn't say that the file is encrypted.
 */
export function lastTrailer(state: ReaderState): PdfDict | null {
  const classic = placesOf(state.bytes, TRAILER);
  const streams = holders(state, "/XRef");
  let rootless: PdfDict | null = null;
  while (classic.length > 0 || streams.length > 0) {
    const isClassic = (classic.at(-1) ?? -1) > (streams.at(-1) ?? -1);
    const trailer = isClassic ? trailerAt(state, classic.pop()!) : crossReferenceStreamAt(state, streams.pop()!);
    if (trailer?.entries.has("Root")) return trailer;
    rootless ??= trailer;
  }
  return rootless;
}

/** The first object of the file with a Root entry, where no trailer is left. */
export function findTrailer(state: ReaderState): PdfDict | null {
  for (const { offset } of scannedHeaders(state).last.values()) {
    const value = parseAt(state, offset)?.value;
    if (isDictValue(value) && value.entries.has("Root")) return value;
  }
  return null;
}

/** Lists the members of all object streams that the file still holds, without replacing an entry that was read. */
export function repairStreams(state: ReaderState): void {
  const { last } = scannedHeaders(state);
  const read = new Set(state.xref.keys());
  if (!isReadable(state)) return;
  // What a damaged one is called tells nothing: some readers never ask.
  for (const offset of holders(state, "/First").slice(0, MAX_REPAIR_STREAMS)) {
    const stream = parseAt(state, offset);
    if (!stream || !isObjectStream(stream.value) || last.get(stream.num)?.offset !== offset) continue;
    if (!read.has(stream.num)) state.xref.set(stream.num, { kind: "offset", offset, gen: stream.gen });
    const members = objectStream(state, stream.num);
    if (!members) state.work.lossy = true; // nothing else tells what it holds
    for (const num of members?.offsets.keys() ?? []) {
      const isWrittenAgain = (last.get(num)?.offset ?? -1) > offset;
      if (num === stream.num || isWrittenAgain || read.has(num)) continue;
      state.xref.set(num, { kind: "stream", stream: stream.num, index: 0 });
    }
  }
}

/** Points a trailer whose Root is no catalogue at the last catalogue of the file. A file that broke off has none left. */
export function repairRoot(state: ReaderState): void {
  const { trailer } = state;
  if (isOfType(state, resolve(state, trailer?.entries.get("Root")), "Catalog")) return;
  const num = lastCatalogue(state) ?? lastCatalogueInStreams(state);
  if (num === undefined) return;
  const entries = new Map(trailer?.entries).set("Root", { kind: "ref", num, gen: 0 });
  state.trailer = { ...trailer, kind: "dict", entries };
}

/** Raises a trailer's Size past every object found, so that an update numbers its new objects without hitting one. */
export function repairSize(state: ReaderState): void {
  const { trailer, xref } = state;
  if (!trailer) return;
  let size = 0;
  for (const numbers of [xref.keys(), scannedHeaders(state).last.keys()]) {
    for (const num of numbers) size = Math.max(size, num + 1);
  }
  const stored = trailer.entries.get("Size");
  if (typeof stored === "number" && stored >= size) return;
  state.trailer = { ...trailer, entries: new Map(trailer.entries).set("Size", size) };
}

function lastCatalogue(state: ReaderState): number | undefined {
  const { last } = scannedHeaders(state);
  for (const offset of holders(state, "/Catalog").reverse()) {
    const object = parseAt(state, offset);
    if (object && isOfType(state, object.value, "Catalog") && last.get(object.num)?.offset === offset)
      return object.num;
  }
  return undefined;
}

function lastCatalogueInStreams(state: ReaderState): number | undefined {
  const members = [...state.xref].filter(([, entry]) => entry.kind === "stream").slice(0, MAX_REPAIR_STREAMS);
  return members.findLast(([num]) => isOfType(state, getObject(state, num), "Catalog"))?.[0];
}

function placesOf(bytes: Uint8Array, needle: string): number[] {
  const places: number[] = [];
  for (let at = indexOf(bytes, needle); at >= 0; at = indexOf(bytes, needle, at + needle.length)) places.push(at);
  return places;
}

function trailerAt(state: ReaderState, keyword: number): PdfDict | null {
  const { bytes, work } = state;
  const value = new Parser(new Lexer(bytes, keyword + TRAILER.length, bytes.length, work)).value();
  return isDictValue(value) ? value : null;
}

function crossReferenceStreamAt(state: ReaderState, offset: number): PdfDict | null {
  const value = parseAt(state, offset)?.value;
  return isStreamOfType(state, value, "XRef") ? value : null;
}

function isStreamOfType(state: ReaderState, value: PdfValue | undefined, type: string): value is PdfDict {
  return isOfType(state, value, type) && value.stream !== undefined;
}

function isOfType(state: ReaderState, value: PdfValue | undefined, type: string): value is PdfDict {
  return isDictValue(value) && nameOf(state, value.entries.get("Type")) === type;
}

import type { StandardDecryptor } from "../../security/standard-handler/standardDecryptor";
import { findTrailer, lastTrailer, repairRoot, repairSize, repairStreams } from "../repairReading";
import { storedBytes } from "../stream-decoding/decode";
import { firstAbove } from "../syntax/byteSearch";
import type { PdfDict, PdfValue, WorkBudget } from "../syntax/pdfValue";
import { decodeTextString } from "../syntax/text";
import { readCrossReferences } from "./crossReferences";
import { highestReferenceIn } from "./highestReference";
import { parseIndirectObject } from "./indirectObject";
import {
  arrayOf,
  decodeRequestedStream,
  dictOf,
  getObject,
  integerOf,
  nameOf,
  numberOf,
  objectStream,
  parseAt,
  readFormerMembers,
  resolve,
  scannedHeaders,
  stringBytesOf,
} from "./lookup";
import { openSecurity } from "./openSecurity";
import { emptyCaches, isReadable, newReaderState, type ReaderState, type XrefEntry } from "./readerState";
import { type ScannedHeader, startsObject } from "./scanHeaders";

export interface ReaderOptions {
  /** Numbers of objects whose strings are plain already. */
  readonly plain?: ReadonlySet<number>;
  /** Trust no cross-reference data, as a viewer that rebuilds a damaged file does. */
  readonly repair?: boolean;
  /** The empty one when none is given. */
  readonly password?: string;
  /** A handler made for this very file, used in place of one that the password gives. */
  readonly handler?: StandardDecryptor;
}

export interface ObjectNumber {
  readonly num: number;
  readonly gen: number;
}

/** What a whole-file rewrite needs to keep a file's protection. */
export interface SecurityParts {
  /** As stored: its strings are never encrypted. */
  readonly encrypt: PdfDict;
  readonly encryptNum: number | null;
  /** The trailer's ID. */
  readonly id: PdfValue[] | null;
  readonly encryptMetadata: boolean;
  readonly handler: StandardDecryptor;
}

/**
 * Reads a whole PDF file object by object, through its cross-reference data or, where that fails, through the object
 * headers that stand in it. Nothing here throws: what can't be read is missing, and a file of which nothing can be
 * read has no trailer. The bytes aren't copied and must stay unchanged.
 */
export class PdfObjects {
  /** Of the objects in the file, sorted. */
  #starts: Float64Array | null = null;

  private constructor(private readonly state: ReaderState) {}

  static open(bytes: Uint8Array, options: ReaderOptions = {}): PdfObjects {
    const state = newReaderState(bytes, options.plain);
    if (!options.repair) attempt(() => readCrossReferences(state));
    emptyCaches(state);
    if (!state.isChainWhole && !state.trailer?.entries.has("Root")) attempt(() => findLostTrailer(state));
    state.encrypted = (state.trailer?.entries.get("Encrypt") ?? null) !== null;
    if (state.encrypted) attempt(() => openSecurity(state, options.password ?? "", options.handler));
    emptyCaches(state);
    if (lacksCatalogue(state)) state.isChainWhole = false;
    if (!state.isChainWhole) {
      attempt(() => repairStreams(state));
      state.cache.clear();
      attempt(() => repairRoot(state));
      attempt(() => repairSize(state));
    }
    return new PdfObjects(state);
  }

  get trailer(): PdfDict | null {
    return this.state.trailer;
  }

  get encrypted(): boolean {
    return this.state.encrypted;
  }

  get decrypted(): boolean {
    return this.state.crypt !== null;
  }

  /** Which of the file's passwords opened it. */
  get passwordRole(): "user" | "owner" | null {
    return this.state.crypt?.role ?? null;
  }

  /** False once anything read was dropped or cut, so it can be relied on only after everything was read. */
  get complete(): boolean {
    return !this.state.work.lossy;
  }

  /** True once anything was read that another program may take otherwise, so only to be relied on after everything was read. */
  get ambiguous(): boolean {
    return this.state.work.ambiguous === true;
  }

  /**
   * The objects that other readers may find elsewhere, by number, with what the cross-reference data says of each: they don't
   * stand where it points, or it tells old readers that they are free. Number 0 stands for data that isn't whole. Complete
   * only after everything was read.
   */
  get disputed(): ReadonlyMap<number, string> {
    return this.state.isChainWhole ? this.state.disputed : new Map(this.state.disputed).set(0, "rebuilt");
  }

  /** What an encrypted file says about its security, also when it stays locked; null for any other file. */
  get securityHandler(): { readonly filter: string | null; readonly v: number | null } | null {
    const { state } = this;
    if (!state.encrypted) return null;
    const entries = state.encryptDict?.entries;
    return { filter: nameOf(state, entries?.get("Filter")) ?? null, v: integerOf(state, entries?.get("V")) ?? null };
  }

  get(num: number): PdfValue | undefined {
    return getObject(this.state, num);
  }

  /** Follows references; undefined where they end nowhere. */
  resolve(value: PdfValue | undefined): PdfValue | undefined {
    return resolve(this.state, value);
  }

  dict(value: PdfValue | undefined): PdfDict | undefined {
    return dictOf(this.state, value);
  }

  array(value: PdfValue | undefined): PdfValue[] | undefined {
    return arrayOf(this.state, value);
  }

  number(value: PdfValue | undefined): number | undefined {
    return numberOf(this.state, value);
  }

  /** The text of a name. */
  name(value: PdfValue | undefined): string | undefined {
    return nameOf(this.state, value);
  }

  /** The text of a string; null for any other value and in a file that stays locked. */
  text(value: PdfValue | undefined): string | null {
    const bytes = isReadable(this.state) ? stringBytesOf(this.state, value) : undefined;
    return bytes ? decodeTextString(bytes) : null;
  }

  /** The decoded data of a stream without a filter or with one FlateDecode, of at most `limit` bytes; else null. */
  streamData(value: PdfValue | undefined, limit?: number): Uint8Array | null {
    const dict = isReadable(this.state) ? dictOf(this.state, value) : undefined;
    return dict ? decodeRequestedStream(this.state, dict, limit) : null;
  }

  /** A stream's data still behind its filters, but decrypted. */
  rawStreamData(value: PdfValue | undefined): Uint8Array | null {
    const dict = isReadable(this.state) ? dictOf(this.state, value) : undefined;
    return dict ? storedBytes(this.state, (inner) => resolve(this.state, inner), dict) : null;
  }

  /** Every object in use, by number. */
  objectNumbers(): ObjectNumber[] {
    const { state } = this;
    const numbers: ObjectNumber[] = [];
    for (const [num, entry] of state.xref) {
      if (entry.kind === "stream") numbers.push({ num, gen: 0 });
      else if (entry.offset > 0) numbers.push({ num, gen: entry.gen });
    }
    if (!state.isChainWhole) {
      for (const [num, { gen }] of scannedHeaders(state).last) if (!state.xref.has(num)) numbers.push({ num, gen });
    }
    return numbers.filter(({ num }) => num !== 0).sort((a, b) => a.num - b.num);
  }

  /** The numbers of objects that stand in the file, and of which its cross-reference data doesn't say anything. */
  unlistedNumbers(): number[] {
    const { state } = this;
    return [...scannedHeaders(state).last.keys()].filter((num) => num !== 0 && !state.xref.has(num));
  }

  /**
   * The highest number that anything in the file refers to, whether there is such an object or not: a new one would take
   * the place of one that is missing.
   */
  highestReference(): number {
    const { state } = this;
    const streams = new Set(
      [...state.xref.values()].flatMap((entry) => (entry.kind === "stream" ? [entry.stream] : [])),
    );
    const texts = [...streams].flatMap((num) => objectStream(state, num)?.data ?? []);
    return [state.bytes, ...texts].reduce((highest, text) => Math.max(highest, highestReferenceIn(text)), 0);
  }

  /** The numbers of the objects that stand in object streams. */
  packedNumbers(): number[] {
    return [...this.state.xref].flatMap(([num, entry]) => (entry.kind === "stream" ? [num] : []));
  }

  /** Whether an object stands in an object stream. */
  isPacked(num: number): boolean {
    return this.state.xref.get(num)?.kind === "stream";
  }

  /** Whether the cross-reference data leads to every object that it lists, so that all programs find the same ones. */
  get isIndexRight(): boolean {
    const { isChainWhole, xref, bytes } = this.state;
    if (!isChainWhole) return false;
    for (const [num, entry] of xref) {
      if (entry.kind === "stream" && xref.get(entry.stream)?.kind !== "offset") return false;
      if (entry.kind === "offset" && entry.offset > 0 && !startsObject(bytes, entry.offset, num, entry.gen))
        return false;
    }
    return true;
  }

  /** For `ambiguous`: what is packed with the newest objects counts as well. */
  readFormerMembers(): void {
    readFormerMembers(this.state);
  }

  /** Where an object stands in the file; null for one that isn't there, or is in an object stream. */
  placeOf(num: number): ScannedHeader | null {
    const entry = this.state.xref.get(num);
    if (entry?.kind === "stream") return null;
    if (entry && startsObject(this.state.bytes, entry.offset, num, entry.gen)) return entry;
    return scannedHeaders(this.state).last.get(num) ?? null;
  }

  /** Whether all programs read an object in the same way. Of those in object streams that isn't known. */
  isClear(num: number): boolean {
    const place = this.placeOf(num);
    if (!place) return false;
    const work: WorkBudget = { left: this.state.bytes.length, lossy: false };
    const object = parseIndirectObject(this.state.bytes, place.offset, work, (length) => this.number(length));
    return object !== undefined && !work.lossy && !work.ambiguous;
  }

  /** Whether a number stands for nothing: none of the file's objects has it, and it is listed at the place of another one. */
  isListedInVain(num: number): boolean {
    const { state } = this;
    const entry = state.xref.get(num);
    if (entry?.kind !== "offset" || scannedHeaders(state).last.has(num)) return false;
    const other = state.xref.get(parseAt(state, entry.offset)?.num ?? num);
    return other !== entry && other?.kind === "offset" && other.offset === entry.offset;
  }

  /** Whether the file says that a number is no longer in use, though the object may still stand in it. */
  isFreed(num: number): boolean {
    const entry = this.state.xref.get(num);
    return this.state.isChainWhole && entry?.kind === "offset" && entry.offset <= 0;
  }

  /** Where the next object behind a place in the file starts; the file's end behind the last one. */
  startBehind(place: number): number {
    const { bytes, isChainWhole, xref } = this.state;
    this.#starts ??= Float64Array.from([
      ...(isChainWhole ? [...xref.values()].map(offsetOf) : scannedHeaders(this.state).offsets),
      bytes.length,
    ]).sort();
    return firstAbove(this.#starts, place);
  }

  /** Null for a file that isn't encrypted or stays locked. */
  security(): SecurityParts | null {
    const { crypt, encryptDict, encryptNum, id, encryptMetadata } = this.state;
    if (!crypt || !encryptDict) return null;
    return { encrypt: encryptDict, encryptNum, id, encryptMetadata, handler: crypt };
  }
}

function offsetOf(entry: XrefEntry): number {
  return entry.kind === "offset" ? entry.offset : 0;
}

/** Whether the cross-reference data doesn't lead to the catalogue that the trailer names, and so can't be trusted. */
function lacksCatalogue(state: ReaderState): boolean {
  const root = state.trailer?.entries.get("Root");
  return root !== undefined && isReadable(state) && !dictOf(state, root);
}

function findLostTrailer(state: ReaderState): void {
  state.trailer = lastTrailer(state) ?? findTrailer(state) ?? state.trailer;
}

/** Runs a step of opening a file. Whatever stops it is the file's fault, and what it read until then stays. */
function attempt(step: () => void): void {
  try {
    step();
  } catch {
    // The steps after it work with less, down to a reader without a trailer.
  }
}

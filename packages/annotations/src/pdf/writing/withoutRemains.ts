import { firstIndexInSorted } from "@quorvel/core/sortedList";
import { withAppendedBytes } from "@quorvel/pdf/files/byte-ranges/appendedBytes";
import { asBlob, blobByteReader, readByteRange, readerAsBlob } from "@quorvel/pdf/files/byte-ranges/blobs";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { endUpdate } from "@quorvel/pdf/files/continuedFile";
import { signedByForm } from "@quorvel/pdf/files/ranged-reader/form";
import { openRangedState } from "@quorvel/pdf/files/ranged-reader/open";
import { MARKUP_FILE_LIMITS } from "@quorvel/pdf/files/ranged-reader/rangedReaderLimits";
import type { RangedReaderState } from "@quorvel/pdf/files/ranged-reader/rangedReaderState";
import { readSpan } from "@quorvel/pdf/files/ranged-reader/spans";
import { type IndirectObject, parseIndirectObject } from "@quorvel/pdf/objects/reader/indirectObject";
import { firstAbove } from "@quorvel/pdf/objects/syntax/byteSearch";
import { Lexer } from "@quorvel/pdf/objects/syntax/lexer";
import { Parser } from "@quorvel/pdf/objects/syntax/parser";
import {
  isDictValue,
  isNameValue,
  isRefValue,
  type PdfDict,
  type PdfValue,
  type WorkBudget,
} from "@quorvel/pdf/objects/syntax/pdfValue";
import { ByteSink } from "@quorvel/pdf/security/document-security/byteSink";
import type { WrittenObject } from "@quorvel/pdf/security/document-security/crossReferenceSection";
import { pause } from "../pauses";
import { updateTarget } from "./fileUpdate";

const LIMITS = {
  ...MARKUP_FILE_LIMITS,
  maxEntries: 4_000_000,
  maxDecodedBytes: 512 * 1024 ** 2,
  maxBytes: Number.POSITIVE_INFINITY,
  maxReads: Number.POSITIVE_INFINITY,
};
/** Of a stream only its dictionary is looked at. */
const HEAD_BYTES = 65_536;
/** Objects that stand near each other are read together. */
const WINDOW_BYTES = 524_288;
const BLANK = 0x20;

/** Where something stands that nothing refers to any more, and what takes its place. The rest becomes blank. */
interface Remains {
  readonly start: number;
  readonly end: number;
  readonly filling: Uint8Array;
}

/**
 * As `withoutFormerStates`, for a file that is too big to be held: blanks stand where something was replaced or deleted, and
 * all else keeps its place. A signed file stays as it is. Null where nobody can tell what is still used. What is made of a Blob
 * is one, too, and refers to most of it.
 */
export async function withoutRemains(file: BlobLike): Promise<BlobLike | null> {
  const state = await openRangedState(blobByteReader(file), LIMITS);
  if (!state?.isIndexWhole || state.security) return null;
  if ((await signedByForm(state)) !== false) return file;
  const used = new UsedObjects(file, state);
  if (!(await used.read())) return null;
  const packs = await used.packsWithRemains();
  const target = packs.size > 0 ? await updateTarget(file, state) : null;
  if (packs.size > 0 && !target) return null;

  const remains = await used.remains(packs);
  const cleared = remains.length > 0 ? await withBlanks(file, remains) : file;
  if (!target) return cleared;
  const sink = new ByteSink();
  const written: WrittenObject[] = [];
  sink.text("\n");
  for (const [num, body] of packs) {
    written.push({ num, gen: 0, offset: file.size + sink.length });
    sink.text(`${num} 0 obj\n`);
    sink.bytes(body);
    sink.text("\nendobj\n");
  }
  endUpdate(sink, written, target, target.size);
  const packed = sink.done();
  return cleared instanceof Blob ? new Blob([cleared, packed as BlobPart]) : withAppendedBytes(cleared, packed);
}

/** What can be reached from a file's trailer. */
class UsedObjects {
  /** What each object refers to. */
  readonly #references = new Map<number, readonly number[]>();
  /** The dictionaries of object streams. */
  readonly #packs = new Map<number, PdfDict>();
  readonly #used = new Set<number>();
  #window: { readonly start: number; readonly bytes: Uint8Array } = { start: 0, bytes: new Uint8Array() };

  constructor(
    private readonly file: BlobLike,
    private readonly state: RangedReaderState,
  ) {}

  /** False when an object can't be read: what it refers to would pass for unused. */
  async read(): Promise<boolean> {
    const { entries, trailer } = this.state;
    const own = [...entries].flatMap(([num, entry]) => (entry && "offset" in entry ? [{ num, ...entry }] : []));
    for (const { num, offset } of own.sort((a, b) => a.offset - b.offset)) {
      await pause();
      const object = await this.#objectAt(offset);
      if (object?.num !== num) return false;
      this.#references.set(num, referencesIn(object.value));
      if (isDictValue(object.value) && isOfType(object.value, "ObjStm")) this.#packs.set(num, object.value);
    }
    for (const [num, entry] of entries) {
      if (!entry || "offset" in entry) continue;
      await pause();
      const span = await readSpan(this.state, num, Number.POSITIVE_INFINITY);
      const value = span ? valueIn(span.bytes) : undefined;
      if (value === undefined) return false;
      this.#references.set(num, [entry.stream, ...referencesIn(value)]);
    }
    const pending = referencesIn(trailer);
    for (let num = pending.pop(); num !== undefined; num = pending.pop()) {
      if (this.#used.has(num)) continue;
      this.#used.add(num);
      for (const next of this.#references.get(num) ?? []) pending.push(next);
    }
    return [...this.#packs].every(([num, dict]) => this.#isWhole(num, dict));
  }

  /** A stream that names an object twice can't be written again with each in its place. */
  #isWhole(pack: number, { entries }: PdfDict): boolean {
    const members = this.#used.has(pack) ? this.state.members.get(pack) : null;
    return !members || members.size === entries.get("N");
  }

  /** The object streams that hold unused objects beside others, without those. The others keep their places in them. */
  async packsWithRemains(): Promise<ReadonlyMap<number, Uint8Array>> {
    const packs = new Map<number, Uint8Array>();
    for (const num of this.#packs.keys()) {
      const members = this.#used.has(num) ? this.state.members.get(num) : null;
      if (!members) continue;
      const isUsed = (member: number) => {
        const entry = this.state.entries.get(member);
        return this.#used.has(member) && !!entry && "stream" in entry && entry.stream === num;
      };
      if ([...members.keys()].every(isUsed)) continue;
      await pause();
      packs.set(num, packOf([...members].map(([member, bytes]) => [member, isUsed(member) ? bytes : null])));
    }
    return packs;
  }

  /** Everything that was replaced, or that nothing refers to. `moved` objects stand elsewhere by now. */
  async remains(moved: ReadonlyMap<number, unknown>): Promise<Remains[]> {
    const { entries, starts } = this.state;
    const kept = new Set<number>();
    for (const num of this.#used) {
      const entry = entries.get(num);
      if (entry && "offset" in entry && !moved.has(num)) kept.add(entry.offset);
    }
    const remains: Remains[] = [];
    for (const [index, start] of starts.entries()) {
      const end = starts[index + 1];
      if (end === undefined || end === start || kept.has(start)) continue;
      await pause();
      const object = await this.#objectAt(start);
      // Cross-reference sections lead from one to the next.
      if (!object || (isDictValue(object.value) && isOfType(object.value, "XRef"))) continue;
      // Other programs look at every object that a table lists.
      const isPack = isDictValue(object.value) && isOfType(object.value, "ObjStm");
      const nothing = isPack ? "<</Type/ObjStm/N 0/First 0/Length 0>>stream\n\nendstream" : "0";
      const filling = new TextEncoder().encode(`${object.num} ${object.gen} obj ${nothing} endobj\n`);
      remains.push({ start, end, filling: filling.length <= end - start ? filling : new Uint8Array() });
    }
    return remains;
  }

  /** Null where none can be read for sure. Of a stream the data is missing. */
  async #objectAt(offset: number): Promise<IndirectObject | null> {
    const end = firstAbove(this.state.starts, offset);
    const headEnd = Math.min(end, offset + HEAD_BYTES);
    const isBig = end - offset > WINDOW_BYTES;
    const head = objectIn(await this.#read(offset, headEnd, isBig ? headEnd : offset + WINDOW_BYTES));
    const isStream = isDictValue(head?.object.value) && head.object.value.stream !== undefined;
    const isCut = head !== null && headEnd < end && !isStream && !head.isClear;
    const whole = isCut ? objectIn(await readByteRange(this.file, offset, end)) : head;
    return whole?.isWhole ? whole.object : null;
  }

  /** Reads on to `ahead`, where it has to read at all. */
  async #read(start: number, end: number, ahead: number): Promise<Uint8Array> {
    const { start: from, bytes } = this.#window;
    if (start >= from && end <= from + bytes.length) return bytes.subarray(start - from, end - from);
    const read = await readByteRange(this.file, start, Math.max(end, ahead));
    this.#window = { start, bytes: read };
    return read.subarray(0, end - start);
  }
}

const newWork = (): WorkBudget => ({ left: Number.POSITIVE_INFINITY, lossy: false });

function objectIn(bytes: Uint8Array) {
  const work = newWork();
  const object = parseIndirectObject(bytes, 0, work, () => undefined);
  return object ? { object, isWhole: !work.lossy, isClear: !work.lossy && !work.ambiguous } : null;
}

function valueIn(bytes: Uint8Array): PdfValue | undefined {
  const work = newWork();
  const value = new Parser(new Lexer(bytes, 0, bytes.length, work)).value();
  return work.lossy ? undefined : value;
}

function isOfType({ entries }: PdfDict, name: string): boolean {
  const type = entries.get("Type");
  return isNameValue(type) && type.name === name;
}

function referencesIn(value: PdfValue, found: number[] = []): number[] {
  if (isRefValue(value)) found.push(value.num);
  else if (Array.isArray(value)) for (const part of value) referencesIn(part, found);
  else if (isDictValue(value)) for (const part of value.entries.values()) referencesIn(part, found);
  return found;
}

/** An object stream. Those of its members that are null were taken out. */
function packOf(members: readonly (readonly [num: number, bytes: Uint8Array | null])[]): Uint8Array {
  const data = new ByteSink();
  const places: number[] = [];
  for (const [num, bytes] of members) {
    places.push(num, data.length);
    if (bytes) data.bytes(bytes);
    else data.text("null");
    data.text("\n");
  }
  const head = `${places.join(" ")}\n`;
  const pack = new ByteSink();
  const length = head.length + data.length;
  pack.text(`<< /Type /ObjStm /N ${members.length} /First ${head.length} /Length ${length} >>\nstream\n${head}`);
  pack.bytes(data.done());
  pack.text("\nendstream");
  return pack.done();
}

async function withBlanks(file: BlobLike, remains: readonly Remains[]): Promise<BlobLike> {
  const firstAfter = (place: number) => firstIndexInSorted(remains, ({ end }) => end > place);
  const cleared = readerAsBlob({
    length: file.size,
    async read(from, to) {
      const bytes = await readByteRange(file, from, to);
      for (
        let index = firstAfter(from);
        index < remains.length && remains[index].start < from + bytes.length;
        index++
      ) {
        const { start, end, filling } = remains[index];
        bytes.fill(BLANK, Math.max(0, start - from), end - from);
        for (const [place, byte] of filling.entries()) {
          const at = start + place - from;
          if (at >= 0 && at < bytes.length) bytes[at] = byte;
        }
      }
      return bytes;
    },
  });
  if (!(file instanceof Blob)) return cleared;
  const parts: Blob[] = [];
  let from = 0;
  for (let next = remains[0]; next; next = remains[firstAfter(from)]) {
    const start = Math.max(from, next.start);
    const end = Math.min(start + WINDOW_BYTES, file.size);
    parts.push(file.slice(from, start), await asBlob(cleared, start, end));
    from = end;
  }
  return new Blob([...parts, file.slice(from)]);
}

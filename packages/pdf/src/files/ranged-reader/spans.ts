/*
 * Fetches objects of a big file by number and keeps their bytes in the shared state. The
 * cross-reference entry decides the way: an object in the file is read from its offset to the next
 * known start, while for one in an object stream that stream is read, decoded and cut into members
 * first. In `state.spans` and `state.members` a missing key means not tried or held back by a
 * limit, unlike a stored null. Prefetching fills the spans ahead of time with merged reads, which
 * readSpan then finds.
 */
import { firstAbove } from "../../objects/syntax/byteSearch";
import { Lexer } from "../../objects/syntax/lexer";
import { isRefValue, type PdfDict, type PdfValue } from "../../objects/syntax/pdfValue";
import { latin1Text } from "../../objects/syntax/text";
import type { ObjectSpan } from "../page-extract/minimalPdf";
import { type RangedReaderState, readRange } from "./rangedReaderState";
import { openSmallFile } from "./smallFile";

/** What one prefetch looks at. */
const PREFETCH_OBJECTS = 512;

const HEADER_BYTES = 40;
const MAX_MEMBERS = 100_000;
const MAX_MEMBER_HEADER_BYTES = 2_097_152;

export type ObjectLocation =
  | { readonly kind: "file"; readonly offset: number; readonly end: number; readonly gen: number }
  | { readonly kind: "objstm" };

/** Null for a number that is free or unknown. */
export function locate({ entries, starts }: RangedReaderState, num: number): ObjectLocation | null {
  const entry = entries.get(num);
  if (!entry) return null;
  if ("stream" in entry) return { kind: "objstm" };
  const { offset, gen } = entry;
  return { kind: "file", offset, end: firstAbove(starts, offset), gen };
}

/**
 * An object's text, when it is no longer than `budget`. Null is remembered only for an object that can't be read at
 * all, so that a larger budget can still bring one that was too long.
 */
export async function readSpan(state: RangedReaderState, num: number, budget: number): Promise<ObjectSpan | null> {
  const known = state.spans.get(num);
  if (known !== undefined) return known;
  const entry = state.entries.get(num);
  if (!entry) return null;
  if ("stream" in entry) return readMember(state, num, entry.stream);
  const end = firstAbove(state.starts, entry.offset);
  if (end - entry.offset > Math.min(budget, state.limits.maxObjectBytes)) return null;
  const bytes = await readRange(state, entry.offset, end);
  return bytes && keepSpan(state, num, entry.gen, bytes);
}

/** Whether a limit, not the file, is what keeps an object from being read. */
export function isWithheld(state: RangedReaderState, num: number): boolean {
  // Ask this after readSpan gave null: an object that was read gives true as well, since just a
  // remembered null or a number without a place gives false.
  return locate(state, num) !== null && state.spans.get(num) !== null;
}

function keepSpan(state: RangedReaderState, num: number, gen: number, bytes: Uint8Array): ObjectSpan | null {
  // The table may point at the wrong place, so the bytes have to begin with this object's own
  // number. Otherwise another object would be passed on under it.
  const header = /^\s*(\d+)\s+\d+\s+obj/.exec(latin1Text(bytes.subarray(0, HEADER_BYTES)));
  const span = header && Number(header[1]) === num ? { gen, bytes, wrapped: true } : null;
  state.spans.set(num, span);
  return span;
}

async function readMember(state: RangedReaderState, num: number, streamNum: number): Promise<ObjectSpan | null> {
  const members = state.members.get(streamNum) ?? (await readMembers(state, streamNum));
  // A null that `members` doesn't hold came from a limit, so the member isn't marked as unreadable
  // either.
  if (!members && !state.members.has(streamNum)) return null;
  const bytes = members?.get(num);
  const span = bytes ? { gen: 0, bytes, wrapped: false } : null;
  state.spans.set(num, span);
  return span;
}

/** The members of an object stream by number. Null is remembered as for spans. */
async function readMembers(state: RangedReaderState, num: number): Promise<ReadonlyMap<number, Uint8Array> | null> {
  // An object stream has to stand in the file itself. An entry that put stream 4 inside stream 4
  // would otherwise send readSpan and readMembers round in circles.
  if (locate(state, num)?.kind === "file") {
    if (state.decodedBytes >= state.limits.maxDecodedBytes) return null;
    const span = await readSpan(state, num, state.limits.maxObjectBytes);
    if (!span && isWithheld(state, num)) return null;
    const members = span && decodeMembers(state, num, span);
    // The size is known only after decoding. With 60 MiB counted and a limit of 64, a stream of 10
    // MiB is dropped without being remembered, yet its bytes stay counted, so the next stream is
    // refused before it is read.
    if (members && state.decodedBytes > state.limits.maxDecodedBytes) return null;
    state.members.set(num, members);
    return members;
  }
  state.members.set(num, null);
  return null;
}

function decodeMembers(
  state: RangedReaderState,
  num: number,
  span: ObjectSpan,
): ReadonlyMap<number, Uint8Array> | null {
  const file = openSmallFile(state, new Map([[num, span]]));
  const dict = file.dict(file.get(num));
  const data = dict && file.streamData(dict);
  if (!data) return null;
  state.decodedBytes += data.length;
  return membersOf(dict, data);
}

function membersOf({ entries }: PdfDict, data: Uint8Array): ReadonlyMap<number, Uint8Array> | null {
  const count = entries.get("N");
  const first = entries.get("First");
  if (typeof count !== "number" || typeof first !== "number" || first < 0 || first > data.length) return null;
  const starts = new Map<number, number>();
  const lexer = new Lexer(data, 0, Math.min(first, MAX_MEMBER_HEADER_BYTES));
  // The header lists number and offset in pairs, the offsets counted from First. With `/First 9`
  // and `5 0 6 21`, object 5 starts at byte 9 and object 6 at 30. When the count is too high, the
  // first token that isn't an integer ends the loop.
  for (let i = 0; i < Math.min(count, MAX_MEMBERS); i++) {
    const num = lexer.token();
    const offset = lexer.token();
    if (num?.kind !== "int" || offset?.kind !== "int") break;
    if (!starts.has(num.n) && first + offset.n < data.length) starts.set(num.n, first + offset.n);
  }
  // Members may be listed in another order than they lie in, so each one ends at the next higher
  // start, and the last at the end of the data.
  const ends = Float64Array.from([...starts.values(), data.length]).sort();
  return new Map([...starts].map(([num, start]) => [num, data.subarray(start, firstAbove(ends, start))]));
}

interface Stretch {
  start: number;
  end: number;
  readonly members: { readonly num: number; readonly gen: number; readonly start: number; readonly end: number }[];
}

/** Reads objects that stand near each other together, within `budget`. Gives the bytes fetched. */
export async function prefetch(state: RangedReaderState, numbers: readonly number[], budget: number): Promise<number> {
  let fetched = 0;
  for (const { start, end, members } of stretchesOf(state, numbers)) {
    // A lone object gains nothing from a merged read and is left to readSpan.
    if (members.length < 2 || end - start > budget - fetched) continue;
    const bytes = await readRange(state, start, end);
    if (!bytes) break;
    fetched += bytes.length;
    for (const object of members) {
      keepSpan(state, object.num, object.gen, bytes.subarray(object.start - start, object.end - start));
    }
  }
  return fetched;
}

/** Prefetches every object that the values refer to directly. */
export async function prefetchReferences(
  state: RangedReaderState,
  values: readonly PdfValue[],
  budget: number,
): Promise<void> {
  const numbers = values.filter(isRefValue).map(({ num }) => num);
  let left = budget;
  for (let i = 0; i < numbers.length && left > 0; i += PREFETCH_OBJECTS) {
    left -= await prefetch(state, numbers.slice(i, i + PREFETCH_OBJECTS), left);
  }
}

function stretchesOf(state: RangedReaderState, numbers: readonly number[]): Stretch[] {
  const { mergeGap, maxMergedBytes, maxObjectBytes } = state.limits;
  if (!(mergeGap >= 0)) return [];
  // Members of one object stream collapse to that stream's number, which is then fetched once.
  const wanted = new Set(numbers.slice(0, PREFETCH_OBJECTS).map((num) => holderOf(state, num)));
  const objects = [...wanted]
    .flatMap((num) => {
      const place = state.spans.has(num) ? null : locate(state, num);
      return place?.kind === "file" ? { num, gen: place.gen, start: place.offset, end: place.end } : [];
    })
    .filter(({ start, end }) => end - start <= Math.min(maxObjectBytes, maxMergedBytes))
    .sort((a, b) => a.start - b.start);
  const stretches: Stretch[] = [];
  for (const object of objects) {
    const last = stretches.at(-1);
    // Relies on the sort by start. With a gap of 16,384, an object at 17,384 joins a stretch that
    // ends at 1,000, and one at 17,385 opens a new one. The bytes in between are fetched too and
    // count against the budget.
    if (last && object.start - last.end <= mergeGap && object.end - last.start <= maxMergedBytes) {
      last.end = Math.max(last.end, object.end);
      last.members.push(object);
    } else {
      stretches.push({ start: object.start, end: object.end, members: [object] });
    }
  }
  return stretches;
}

/** The object to read for an object: itself, or the object stream that holds it. */
function holderOf({ entries }: RangedReaderState, num: number): number {
  const entry = entries.get(num);
  return entry && "stream" in entry ? entry.stream : num;
}

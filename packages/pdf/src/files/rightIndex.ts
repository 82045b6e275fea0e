import { PdfObjects } from "../objects/reader/pdfObjects";
import { indexOf } from "../objects/syntax/byteSearch";
import { isDictValue, isRefValue, type PdfValue, refValue } from "../objects/syntax/pdfValue";
import { ByteSink } from "../security/document-security/byteSink";
import {
  type TrailerEntry,
  type WrittenObject,
  writeFirstTable,
} from "../security/document-security/crossReferenceSection";
import type { CopyItem } from "../security/document-security/fileWriter";
import { pdfValueText } from "../security/document-security/pdfValueText";
import { withObjects } from "./lostEnd";
import { isOtherThing } from "./lostPageTree";

/** How far from a file's start other programs look for its header. They count all places from there. */
const HEADER_WINDOW = 1024;

/**
 * A file whose cross-reference data is damaged, with a right table behind it. Each program searches such a file for its
 * objects in a way of its own, and some would never find what a save adds. Its bytes stay as they are.
 */
export function withRightIndex(bytes: Uint8Array, found: PdfObjects): Uint8Array {
  if (!found.trailer || found.encrypted || found.isIndexRight) return bytes;
  const objects = withLostMembers(bytes, found);
  const trailer = objects.trailer!;
  const header = Math.max(0, indexOf(bytes.subarray(0, HEADER_WINDOW), "%PDF-"));
  const sink = new ByteSink();
  sink.bytes(bytes.subarray(header));
  sink.text("\n");
  const written: WrittenObject[] = [];
  // Where places are wrong, that of an object that is said to stand at the file's very start is so, too.
  const numbers = new Set([...objects.objectNumbers().map(({ num }) => num), ...objects.unlistedNumbers()]);
  for (const num of [...numbers].sort((a, b) => a - b)) {
    const place = objects.placeOf(num);
    if (place) {
      written.push({ num, gen: place.gen, offset: place.offset - header });
      continue;
    }
    // What is packed into a damaged object stream isn't found by all.
    const value = objects.get(num);
    if (value === undefined) continue;
    written.push({ num, gen: 0, offset: sink.length });
    sink.text(`${num} 0 obj\n${pdfValueText(value)}\nendobj\n`);
  }
  const carried = ["Root", "Info", "ID"].flatMap((key): TrailerEntry[] => {
    const value = trailer.entries.get(key);
    return value === undefined ? [] : [[key, value]];
  });
  writeFirstTable(sink, written, carried);
  return sink.done();
}

/** Where the data doesn't even lead to the right object streams, all are found by looking through the file. */
function withLostMembers(bytes: Uint8Array, found: PdfObjects): PdfObjects {
  if (found.packedNumbers().every((num) => found.get(num) !== undefined)) return found;
  const rebuilt = PdfObjects.open(bytes, { repair: true });
  return rebuilt.trailer?.entries.has("Root") ? rebuilt : found;
}

/**
 * A file in whose newest state every object can only be read in one way: as we do. One that can't be read to its end keeps
 * the renderer from reading others. What we don't understand of an object is left in the state before.
 */
export function withClearObjects(bytes: Uint8Array, objects: PdfObjects): Uint8Array {
  if (objects.encrypted) return bytes;
  const items = objects.objectNumbers().flatMap(({ num, gen }): CopyItem[] => {
    const stored = objects.get(num) ?? null;
    const value = withRightGenerations(objects, stored);
    if (objects.isClear(num) && value === stored) return [];
    const data = isDictValue(value) && value.stream ? objects.rawStreamData(value) : null;
    return [{ num, gen, value, ...(data && { data }) }];
  });
  return withObjects(bytes, objects, items);
}

/** The very value when all its references are right. */
function withRightGenerations(objects: PdfObjects, value: PdfValue): PdfValue {
  if (isRefValue(value)) {
    const gen = objects.placeOf(value.num)?.gen ?? 0;
    return gen === value.gen ? value : refValue(value.num, gen);
  }
  if (Array.isArray(value)) {
    const members = value.map((member) => withRightGenerations(objects, member));
    return members.some((member, index) => member !== value[index]) ? members : value;
  }
  if (!isDictValue(value)) return value;
  const entries = [...value.entries].map(([key, entry]) => [key, withRightGenerations(objects, entry)] as const);
  return entries.some(([key, entry]) => entry !== value.entries.get(key))
    ? { ...value, entries: new Map(entries) }
    : value;
}

/** The objects that are read to judge a file. */
const MOST_JUDGED = 2000;

/**
 * Whether the pages of a file, with the lists of their annotations and what else it holds, can only be read in one way.
 * `pause` is awaited between the objects.
 */
export async function hasClearPages(objects: PdfObjects, pause = async () => {}): Promise<boolean> {
  const pending = [objects.dict(objects.trailer?.entries.get("Root"))?.entries.get("Pages")];
  let left = MOST_JUDGED;
  for (; pending.length > 0 && left > 0; left--) {
    await pause();
    const node = pending.pop();
    const entries = objects.dict(node)?.entries;
    if (!entries || !isThere(objects, node!)) return false;
    const kids = objects.array(entries.get("Kids"));
    if (kids) {
      pending.push(...kids);
      continue;
    }
    if (isOtherThing(objects, objects.dict(node)!)) return false;
    if (!isThere(objects, entries.get("Contents") ?? null)) return false;
    // Some read nothing of a page that asks for another generation of anything.
    if (![...entries.values()].every((value) => hasRightGeneration(objects, value))) return false;
    const stored = entries.get("Annots") ?? null;
    const annotations = stored === null ? [] : objects.array(stored);
    if (!annotations?.slice(0, left).every((annotation) => isThere(objects, annotation))) return false;
    left -= annotations.length;
  }
  return (await areAllClear(objects, Math.max(0, left), pause)) && objects.complete && !objects.ambiguous;
}

/**
 * Where one form field can't be read, or anything that is packed with it, some programs show no annotation of any page, and
 * none where the catalogue asks for another generation of something.
 */
async function areAllClear(objects: PdfObjects, most: number, pause: () => Promise<void>): Promise<boolean> {
  const packed = new Set(objects.packedNumbers());
  for (const { num } of objects.objectNumbers().slice(0, most)) {
    await pause();
    const value = objects.get(num);
    if (value === undefined || withRightGenerations(objects, value) !== value) return false;
    if (!packed.has(num) && !objects.isClear(num)) return false;
  }
  objects.readFormerMembers();
  return true;
}

function hasRightGeneration(objects: PdfObjects, value: PdfValue): boolean {
  return !isRefValue(value) || value.gen === (objects.placeOf(value.num)?.gen ?? 0);
}

/** Some programs find an object by its number alone, and others want its generation to be right. */
function isThere(objects: PdfObjects, value: PdfValue): boolean {
  if (!isRefValue(value)) return true;
  // One that stands in the file itself is there, whatever it holds.
  const isFound = objects.placeOf(value.num) !== null || objects.get(value.num) !== undefined;
  return isFound && hasRightGeneration(objects, value);
}

import type { PdfObjects } from "../objects/reader";
import { indexOf, isDictValue, isRefValue, type PdfValue } from "../objects/syntax";
import { ByteSink, type CopyItem, pdfValueText, type TrailerEntry } from "../security/document-security";
import { type WrittenObject, writeFirstTable } from "../security/document-security/crossReferenceSection";
import { withObjects } from "./lostEnd";

/** How far from a file's start other programs look for its header. They count all places from there. */
const HEADER_WINDOW = 1024;

/**
 * A file whose cross-reference data is damaged, with a right table behind it. Each program searches such a file for its
 * objects in a way of its own, and some would never find what a save adds. Its bytes stay as they are.
 */
export function withRightIndex(bytes: Uint8Array, objects: PdfObjects): Uint8Array {
  const { trailer } = objects;
  if (!trailer || objects.encrypted || objects.isIndexRight) return bytes;
  const header = Math.max(0, indexOf(bytes.subarray(0, HEADER_WINDOW), "%PDF-"));
  const sink = new ByteSink();
  sink.bytes(bytes.subarray(header));
  sink.text("\n");
  const written: WrittenObject[] = [];
  for (const { num } of objects.objectNumbers()) {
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

/**
 * A file in whose newest state every object can only be read in one way: as we do. One that can't be read to its end keeps
 * the renderer from reading others. What we don't understand of an object is left in the state before.
 */
export function withClearObjects(bytes: Uint8Array, objects: PdfObjects): Uint8Array {
  if (objects.encrypted) return bytes;
  const items = objects.objectNumbers().flatMap(({ num, gen }): CopyItem[] => {
    if (objects.isClear(num)) return [];
    const value = objects.get(num) ?? null;
    const data = isDictValue(value) && value.stream ? objects.rawStreamData(value) : null;
    return [{ num, gen, value, ...(data && { data }) }];
  });
  return withObjects(bytes, objects, items);
}

/** The objects that are read to judge a file. */
const MOST_JUDGED = 2000;

/** Whether the pages of a file, with the lists of their annotations, can only be read in one way. */
export function hasClearPages(objects: PdfObjects): boolean {
  const pending = [objects.dict(objects.trailer?.entries.get("Root"))?.entries.get("Pages")];
  for (let left = MOST_JUDGED; pending.length > 0 && left > 0; left--) {
    const entries = objects.dict(pending.pop())?.entries;
    if (!entries) return false;
    const kids = objects.array(entries.get("Kids"));
    if (kids) {
      pending.push(...kids);
      continue;
    }
    const stored = entries.get("Annots") ?? null;
    const annotations = stored === null ? [] : objects.array(stored);
    if (!annotations?.slice(0, left).every((annotation) => isThere(objects, annotation))) return false;
    left -= annotations.length;
  }
  return objects.complete && !objects.ambiguous;
}

/** An object that stands in the file itself is there, whatever it holds. */
function isThere(objects: PdfObjects, value: PdfValue): boolean {
  return !isRefValue(value) || objects.placeOf(value.num) !== null || objects.get(value.num) !== undefined;
}

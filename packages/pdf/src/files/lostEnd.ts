import { joinBytes } from "@quorvel/core/bytes";
import { parseIndirectObject } from "../objects/reader/indirectObject";
import { PdfObjects } from "../objects/reader/pdfObjects";
import { scanHeaders } from "../objects/reader/scanHeaders";
import { lastIndexOf } from "../objects/syntax/byteSearch";
import { MAX_MEMBERS } from "../objects/syntax/parser";
import { isWhitespace } from "../objects/syntax/pdfCharacters";
import {
  dictValue,
  isDictValue,
  isNameValue,
  isRefValue,
  nameValue,
  type PdfDict,
  type PdfRef,
  type PdfValue,
  refValue,
} from "../objects/syntax/pdfValue";
import { tailStartxref } from "../objects/syntax/startxref";
import { latin1Text } from "../objects/syntax/text";
import { ByteSink } from "../security/document-security/byteSink";
import { CopyError } from "../security/document-security/copyItems";
import {
  type TrailerEntry,
  type WrittenObject,
  writeUpdateEnd,
} from "../security/document-security/crossReferenceSection";
import { repairedCopy } from "../security/document-security/decryptCopy";
import { appendUpdateSection, type CopyItem } from "../security/document-security/fileWriter";
import { pdfValueText } from "../security/document-security/pdfValueText";
import { INHERITED_KEYS, isOtherThing, lostPageTree } from "./lostPageTree";
import { nearestValue, withAncestors } from "./page-readers/inheritance";
import { MAX_PAGES, TooManyPagesError } from "./pageLimit";

/** No page tree is deeper, unless it leads back into itself. */
const MAX_DEPTH = 100;
/** What an update's trailer takes over from the one before it. */
const CARRIED_KEYS: ReadonlySet<string> = new Set(["Root", "Info", "ID", "Encrypt"]);

/**
 * Gives a file that breaks off, as downloads do, an end that leads to all that is left of it. The renderer wouldn't find
 * what is packed into object streams, nor the part of a sheet whose end is missing.
 */
export function withLostEnd(bytes: Uint8Array, objects: PdfObjects): Uint8Array {
  const { trailer } = objects;
  if (!trailer || lastIndexOf(bytes, "startxref", bytes.length) >= 0) return bytes;
  try {
    const copy = repairedCopy(bytes, objects);
    return withoutLostPages(copy, PdfObjects.open(copy));
  } catch (error) {
    if (!(error instanceof CopyError)) throw error;
  }
  // It is locked, or not all of it can be read.
  // Of a locked file the pages may only seem to be lost.
  const branches = objects.encrypted ? [] : branchesWithLosses(objects);
  const written = branches.map(({ num, gen, value }) => `${num} ${gen} obj\n${pdfValueText(value)}\nendobj\n`);
  const end = `\nendobj\n${written.join("")}trailer\n${pdfValueText(trailer)}\nstartxref\n0\n%%EOF\n`;
  return joinBytes([bytes, new TextEncoder().encode(end)]);
}

/**
 * Takes pages that aren't there out of a file with an end: they would be shown blank, and nothing is saved on them. Fails
 * for a file with more pages than can be shown.
 */
export function withoutLostPages(bytes: Uint8Array, objects: PdfObjects): Uint8Array {
  if (objects.encrypted) return bytes;
  const tree = lostPageTree(objects, () => unusedNumber(objects));
  if (!tree) return withTrueBranches(bytes, objects);
  const mended = withObjects(bytes, objects, tree.items, tree.root);
  return withTrueBranches(mended, PdfObjects.open(mended));
}

function withTrueBranches(bytes: Uint8Array, objects: PdfObjects): Uint8Array {
  const branches = branchesWithLosses(objects);
  // A page that was too much to be read isn't lost.
  const certain = objects.complete ? branches : branches.filter((branch) => lacksOnlyCount(objects, branch));
  return withObjects(bytes, objects, [...certain, ...trunkOfLonePage(objects)]);
}

/** Some programs show nothing where the catalogue leads to a page in place of the tree that holds it. */
function trunkOfLonePage(objects: PdfObjects): CopyItem[] {
  const root = objects.trailer?.entries.get("Root");
  const catalogue = objects.dict(root)?.entries;
  const page = catalogue?.get("Pages");
  const entries = objects.dict(page)?.entries;
  if (!isRefValue(root) || !catalogue || !isRefValue(page) || !entries) return [];
  if (objects.name(entries.get("Type")) !== "Page" || entries.has("Kids")) return [];
  const trunk = refValue(unusedNumber(objects));
  const tree: [string, PdfValue][] = [
    ["Type", nameValue("Pages")],
    ["Kids", [page]],
    ["Count", 1],
  ];
  // The page keeps what it had from those above it.
  const parent = objects.dict(entries.get("Parent"));
  for (const key of INHERITED_KEYS) {
    const value = parent && nearestValue(withAncestors(objects, parent), key);
    if (value !== undefined) tree.push([key, value]);
  }
  return [
    { num: root.num, gen: root.gen, value: dictValue(new Map(catalogue).set("Pages", trunk)) },
    { num: trunk.num, gen: 0, value: dictValue(new Map(tree)) },
    { num: page.num, gen: page.gen, value: dictValue(new Map(entries).set("Parent", trunk)) },
  ];
}

/** Some programs show no page at all where the number of pages can't be read. */
function lacksOnlyCount(objects: PdfObjects, { num, value }: CopyItem): boolean {
  const stored = objects.dict(objects.get(num))?.entries;
  const left = isDictValue(value) ? objects.array(value.entries.get("Kids")) : undefined;
  return (
    objects.number(stored?.get("Count")) === undefined && objects.array(stored?.get("Kids"))?.length === left?.length
  );
}

/** A file with other values of some of its objects behind it, where it has an end. */
export function withObjects(
  bytes: Uint8Array,
  objects: PdfObjects,
  items: readonly CopyItem[],
  root = objects.trailer?.entries.get("Root"),
): Uint8Array {
  const { trailer } = objects;
  const lastSection = tailStartxref(bytes);
  if (!trailer || lastSection === null || items.length === 0) return bytes;
  const carried = [...trailer.entries].filter(([key]) => key === "Info" || key === "ID");
  if (root !== undefined) carried.unshift(["Root", root]);
  const next = Math.max(freeNumber(objects), ...items.map(({ num }) => num + 1));
  const usesStreams = objects.name(trailer.entries.get("Type")) === "XRef";
  const entries: TrailerEntry[] = [["Size", next], ["Prev", lastSection], ...carried];
  return appendUpdateSection(bytes, items, entries, usesStreams ? next : null);
}

/** The first that neither an object has nor the file says to have used. */
function freeNumber(objects: PdfObjects): number {
  const highest = objects.objectNumbers().at(-1)?.num ?? 0;
  return Math.max(highest + 1, objects.number(objects.trailer?.entries.get("Size")) ?? 0);
}

/** The same that nothing refers to either. */
export function unusedNumber(objects: PdfObjects): number {
  return Math.max(freeNumber(objects), objects.highestReference() + 1);
}

/** The page tree without the pages that are lost: those behind them wouldn't be shown, and nothing is saved on them. */
function branchesWithLosses(objects: PdfObjects): CopyItem[] {
  const written: CopyItem[] = [];
  /** How many pages are left of each part; none of one that leads back into itself. */
  const counts = new Map<number, number>();
  /** Pages that stood within the list of their parent, where nothing can be saved on them. */
  const made = new Map<number, PdfDict>();
  let free: number | null = null;
  const ownObject = (kid: PdfValue, parent: PdfValue): PdfValue => {
    if (!isDictValue(kid)) return kid;
    free ??= unusedNumber(objects);
    const ref = refValue(free++);
    const value = dictValue(new Map(kid.entries).set("Parent", parent));
    made.set(ref.num, value);
    written.push({ num: ref.num, gen: 0, value });
    return ref;
  };
  let found = 0;
  function countPages(node: PdfValue | undefined, depth = 0): number {
    if (!isRefValue(node)) return 0;
    const dict = made.get(node.num) ?? objects.dict(node);
    if (!dict || depth > MAX_DEPTH || isNoPage(objects, dict)) return 0;
    const { entries } = dict;
    const known = counts.get(node.num);
    // A page can stand in the file twice, but nobody shows a whole branch again.
    if (known !== undefined) return entries.has("Kids") ? 0 : known;
    counts.set(node.num, 0);
    const stored = objects.array(entries.get("Kids"));
    const kids = stored && withStrayPages(objects, node, stored).map((kid) => ownObject(kid, node));
    const sizes = kids?.map((kid) => countPages(kid, depth + 1));
    const left = kids?.filter((_, index) => sizes![index] > 0);
    const count = sizes ? sizes.reduce((sum, size) => sum + size, 0) : 1;
    if (!left) found++;
    // Of a list that is too long to be read whole, only its own count tells how long it is.
    const told = left && left.length >= MAX_MEMBERS ? (objects.number(entries.get("Count")) ?? 0) : 0;
    if (Math.max(found, count, told) > MAX_PAGES) throw new TooManyPagesError();
    counts.set(node.num, count);
    const isSame = left?.length === stored?.length && left?.every((kid, index) => kid === stored![index]);
    if (left && (!isSame || count !== objects.number(entries.get("Count")))) {
      const value = dictValue(new Map(entries).set("Kids", left).set("Count", count));
      written.push({ num: node.num, gen: node.gen, value });
    }
    return count;
  }
  countPages(objects.dict(objects.trailer?.entries.get("Root"))?.entries.get("Pages"));
  return written;
}

/** A part of the page tree that leads to a font or a picture, as references that were exchanged do. */
function isNoPage(objects: PdfObjects, dict: PdfDict): boolean {
  return !dict.entries.has("Kids") && isOtherThing(objects, dict);
}

/**
 * With the pages that nothing leads to in the places of those that are missing: they still name their parent. What somebody
 * deleted does so, too, but isn't missed.
 */
function withStrayPages(objects: PdfObjects, parent: PdfRef, kids: readonly PdfValue[]): readonly PdfValue[] {
  const isMissing = (kid: PdfValue) => {
    const value = isRefValue(kid) ? objects.get(kid.num) : null;
    return value === undefined || (isDictValue(value) && isNoPage(objects, value));
  };
  const missing = kids.filter(isMissing);
  if (missing.length === 0 || !objects.complete) return kids; // one that was too much to be read is there
  const listed = new Set(kids.map((kid) => (isRefValue(kid) ? kid.num : 0)));
  const stray = objects.objectNumbers().filter(({ num }) => {
    const entries = listed.has(num) ? undefined : objects.dict(objects.get(num))?.entries;
    const named = entries?.get("Parent");
    return isRefValue(named) && named.num === parent.num && objects.name(entries!.get("Type")) === "Page";
  });
  if (stray.length !== missing.length) return kids;
  return kids.map((kid) => {
    const page = isMissing(kid) ? stray.shift() : undefined;
    return page ? refValue(page.num, page.gen) : kid;
  });
}

/** How an update begins, though it may break off within the first words, or its bytes may never have been filled in. */
const BROKEN_UPDATE = /^(?:\0|\d+\s*$|\d+\s+\d+\s*(?:$|o$|ob$|obj\b))/;
/** With more zero bytes behind a file's end, programs don't find it. */
const MOST_PADDING = 512;
/** Behind the last object of an update: its cross-reference table. */
const TABLE_START = /^(?:\s|%.*[\r\n])*x/;

/**
 * The newest state of a file that is whole, where an update broke off behind another end, as after a loss of power. All
 * other programs still see the state before it. An update that lacks nothing but its own end gets one; any other is cut off.
 * Some programs leave zero bytes behind a file, with which nothing is lost.
 */
export function newestWholeState(bytes: Uint8Array): Uint8Array {
  const mark = lastIndexOf(bytes, "%%EOF", bytes.length);
  if (mark < 0) return bytes;
  let end = mark + "%%EOF".length;
  while (end < bytes.length && bytes[end] !== 0 && isWhitespace(bytes[end])) end++; // a signature covers the line end, too
  const sound = bytes.subarray(0, end);
  const rest = bytes.subarray(end);
  if (rest.every(isWhitespace)) return rest.length > MOST_PADDING ? sound : bytes;
  if (!BROKEN_UPDATE.test(latin1Text(rest.subarray(0, 64))) || lastIndexOf(rest, "startxref", rest.length) >= 0) {
    return bytes;
  }
  // Files made for the web have an end near their beginning that stands for nothing.
  const lastSection = tailStartxref(sound);
  if (!lastSection) return bytes;
  return withUpdateEnd(sound, rest, lastSection) ?? sound;
}

/** Null for an update that lacks objects, or may do so. */
function withUpdateEnd(sound: Uint8Array, update: Uint8Array, lastSection: number): Uint8Array | null {
  const { trailer } = PdfObjects.open(sound);
  const objects = trailer && wholeObjects(update);
  if (!objects) return null;
  const usesStreams = trailer.entries.get("Type") !== undefined;
  const size = trailer.entries.get("Size");
  const written = objects.written.map((object) => ({ ...object, offset: object.offset + sound.length }));
  const next = Math.max(typeof size === "number" ? size : 0, ...written.map(({ num }) => num + 1));
  const carried = [...trailer.entries].filter(([key]) => CARRIED_KEYS.has(key));
  const sink = new ByteSink();
  sink.bytes(joinBytes([sound, update.subarray(0, objects.end)]));
  sink.text("\n");
  const entries: TrailerEntry[] = [["Size", next], ["Prev", lastSection], ...carried];
  writeUpdateEnd(sink, written, entries, usesStreams ? { num: next, width: 4 } : null);
  return sink.done();
}

/** The objects of an update, when what follows them tells that they are all there. */
function wholeObjects(update: Uint8Array): { readonly written: WrittenObject[]; readonly end: number } | null {
  const written: WrittenObject[] = [];
  const work = { left: 8 * update.length, lossy: false };
  let passed = 0;
  for (const offset of scanHeaders(update).offsets) {
    if (offset < passed) continue; // it only stands in the data of a stream
    const object = parseIndirectObject(update, offset, work, (length) =>
      typeof length === "number" ? length : undefined,
    );
    if (!object) return null;
    const { num, gen, value } = object;
    const type = isDictValue(value) ? value.entries.get("Type") : undefined;
    if (isNameValue(type) && type.name === "XRef") return written.length > 0 ? { written, end: offset } : null;
    if (isDictValue(value) && value.stream) passed = value.stream.end;
    written.push({ num, gen, offset });
  }
  const end = lastIndexOf(update, "endobj", update.length) + "endobj".length;
  const isWhole =
    end > passed && end > (written.at(-1)?.offset ?? end) && TABLE_START.test(latin1Text(update.subarray(end)));
  return isWhole ? { written, end } : null;
}

/** Joins files to one, with their bookmarks, links, layers, labels, form fields and attached files. */
import { yieldToLoop } from "@quorvel/core/events/yieldToLoop";
import {
  PDFArray,
  PDFDict,
  PDFDocument,
  PDFName,
  PDFNumber,
  type PDFObject,
  type PDFRef,
} from "@quorvel/pdf/library/pdfLibrary";
import { collectGarbage } from "../frame/collectGarbage";
import { nameObject } from "../frame/dictionaryEntries";
import { loadPdf, savePdf } from "../frame/loadAndSavePdf";
import { ObjectCopier } from "../frame/objectCopier";
import { PagesError } from "../frame/pagesError";
import { pageNode, setPages } from "../frame/pageTree";
import { isSignedPdf } from "../frame/signatures";
import { destinationName, listWithView, storedView } from "../navigation/destinations/destination";
import { buildNameTree } from "../navigation/destinations/nameTree";
import { type NamedDestination, namedDestinationsOf, remapPageLinks } from "../navigation/destinations/remapLinks";
import { makeOutlineItem, type OutlineItem } from "../navigation/outlines/outlineItem";
import { writeOutlineTo } from "../navigation/outlines/writing";
import { completeWebAddresses } from "../navigation/webAddresses";
import { fileBaseKey } from "../sequence/apply-plan/applyPlan";
import { CarriedLayers } from "../sequence/apply-plan/carriedLayers";
import { settleCopiedFields } from "../sequence/apply-plan/copiedFields";
import { forgetStructure } from "../sequence/apply-plan/importedPages";
import { JoinedForm } from "../sequence/apply-plan/joinedForm";
import { hasCustomLabels, type LabelRange, pageLabels } from "../sequence/labelTexts";
import { readLabelRanges, writeLabelRanges } from "../sequence/pageLabels";
import { encodePdfText } from "../standards/document-properties/metadataText";
import { EmbeddedFiles } from "./attachments/embeddedFiles";
import { DestNameAllocator } from "./destinationKeys";
import { hasSignature } from "./document-facts/documentFacts";
import { type PdfSink, SINK_PART_BYTES, StreamedPdfWriter, writeStreamsEarly } from "./pdfWriter";
import { wholeOutline } from "./wholeOutline";

/**
 * Upper bounds for one run: reaching a limit is allowed, only going past it is refused. File count
 * and sizes are checked before loading starts, pages and objects as each file is added.
 */
export const COMBINE_LIMITS = {
  fileBytes: 1_073_741_824,
  totalBytes: 2_147_483_648,
  files: 500,
  pages: 10_000,
  objects: 4_000_000,
} as const;

/** A file to combine: its bytes, or how to get them when its turn comes. */
export type CombineEntry = { readonly name: string } & (
  | { readonly bytes: Uint8Array }
  | { readonly size: number; load(): Promise<Uint8Array> }
);

/**
 * Hooks and settings of a run. `prepare` sees each loaded file just before its pages are copied.
 * `complete` sees the joined document after links, names and labels are written.
 */
export interface CombineOptions {
  /** Takes the result in parts. Without one the result comes back whole. */
  readonly sink?: PdfSink;
  /**
   * Only matters with a `sink`; falls back to `SINK_PART_BYTES`.
   */
  readonly sinkPartBytes?: number;
  /**
   * Looked at before each file and, with a sink, once more before the rest is written. An abort
   * during a file takes effect when that file is done.
   */
  readonly signal?: AbortSignal;
  /**
   * Called after a file is added, so `done` runs from 1 to `total`.
   */
  readonly onProgress?: (done: number, total: number, name: string) => void;
  /** May change a file before its pages are taken. */
  readonly prepare?: (file: PDFDocument) => void;
  /** May add to the whole before it is written. */
  readonly complete?: (document: PDFDocument, starts: readonly number[]) => void;
}

export interface CombineResult {
  /** Empty when the sink took them. */
  readonly bytes: Uint8Array;
  /** The length of the result. */
  readonly written: number;
  /** The first page of each file, counted from 0. */
  readonly starts: readonly number[];
  /** The new and the former names of form fields. */
  readonly renamed: readonly (readonly [name: string, former: string])[];
  /** The files that were signed: their signatures don't survive. */
  readonly signed: readonly string[];
}

export async function combinePdfs(
  entries: readonly CombineEntry[],
  options: CombineOptions = {},
): Promise<CombineResult> {
  // The checks stand inside the `try` as well, so the sink's `abort` is also called when the
  // entries are refused before anything was loaded.
  try {
    checkEntries(entries);
    return await combined(entries, options);
  } catch (error) {
    // What went wrong first is what the user has to know.
    await Promise.resolve(options.sink?.abort?.()).catch(() => {});
    throw error;
  }
}

function checkEntries(entries: readonly CombineEntry[]): void {
  if (entries.length === 0) throw new PagesError("no-pages", "Add at least one file.");
  if (entries.length > COMBINE_LIMITS.files) {
    throw new PagesError("size", "At most 500 files can be combined at once.");
  }
  // An entry that is loaded later counts with the `size` it states. Its real length is checked
  // against the per-file limit once the bytes are there.
  const sizes = entries.map((entry) => ("bytes" in entry ? entry.bytes.length : entry.size));
  for (const [index, size] of sizes.entries()) checkSize(entries[index], size);
  if (sizes.reduce((total, size) => total + size, 0) > COMBINE_LIMITS.totalBytes) {
    throw new PagesError("size", "The files are larger than 2 GB together.");
  }
}

function checkSize({ name }: CombineEntry, size: number): void {
  if (size > COMBINE_LIMITS.fileBytes) throw new PagesError("size", `${name} is larger than 1 GB.`);
}

/**
 * Cancelling is an ordinary `PagesError`, so it takes the same way out through `combinePdfs` as
 * other failures and the sink is told to abort.
 */
function checkSignal(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw new PagesError("cancelled", "Combine was cancelled. Nothing was changed.");
}

/**
 * Takes one file at a time: load, prepare, copy into `document`, then hand finished streams to the
 * sink if there is one. What depends on all files together waits for `combination.finish()`.
 */
async function combined(entries: readonly CombineEntry[], options: CombineOptions): Promise<CombineResult> {
  const { sink, sinkPartBytes = SINK_PART_BYTES, signal, onProgress } = options;
  const document = await PDFDocument.create({ updateMetadata: false });
  const combination = new Combination(document);
  const writer = sink && new StreamedPdfWriter(sink, sinkPartBytes);
  // Carried from one `writeStreamsEarly` call to the next, so it has to live outside the loop.
  let mark = 0;
  for (const [index, entry] of entries.entries()) {
    checkSignal(signal);
    const bytes = "bytes" in entry ? entry.bytes : await entry.load();
    checkSize(entry, bytes.length);
    const file = await loadPdf(bytes);
    options.prepare?.(file);
    // Whether the file is signed is read from its bytes, not from the loaded document, so changes
    // by `prepare` have no effect on that answer.
    combination.add(entry.name, file, isSignedPdf(bytes));
    // `streamsInUse` is passed along because the form is only written in `finish()` and still
    // reads those streams then.
    if (writer) mark = await writeStreamsEarly(document.context, writer, mark, combination.streamsInUse);
    onProgress?.(index + 1, entries.length, entry.name);
    // Gives other work a turn between files, in which the caller can abort the signal that the
    // next round checks.
    await yieldToLoop();
  }
  await combination.finish();
  const { starts, renamed, signed } = combination;
  // Runs after `finish()` has collected garbage, so what is added here doesn't pass through that
  // collection.
  options.complete?.(document, starts);
  if (!sink || !writer) {
    const bytes = await savePdf(document);
    return { bytes, written: bytes.length, starts, renamed, signed };
  }
  // The last chance to cancel: after this the remaining objects go to the sink. `close` is only
  // called when that succeeded; otherwise `combinePdfs` calls `abort`.
  checkSignal(signal);
  const written = await writer.finish(document.context);
  await sink.close?.();
  return { bytes: new Uint8Array(), written, starts, renamed, signed };
}

/** What is known of a file once its pages are copied. */
interface CombinedFile {
  /**
   * Counted from 0 in the whole: after files of 3 and 4 pages the third file starts at 7.
   */
  readonly start: number;
  /**
   * The copies in the order of the file's own pages, so a page number of that file is an index
   * into this list.
   */
  readonly pages: readonly PDFRef[];
  /**
   * By their names in the file itself; their pages are still counted within that file.
   */
  readonly names: ReadonlyMap<string, NamedDestination>;
  /** What its named destinations are called now. */
  readonly keys: ReadonlyMap<string, string>;
  readonly labels: readonly LabelRange[];
}

/**
 * Gathers the files in the joined document. `add` is called once per file in joining order and
 * copies what belongs to that file alone; `finish` is called once after the last, for what needs
 * the pages and names of all files.
 */
class Combination {
  readonly signed: string[] = [];
  readonly #files: CombinedFile[] = [];
  /** The first file of each name. */
  readonly #filesByName = new Map<string, CombinedFile>();
  /**
   * Numbers files by its own calls to `assign`. That number is used as an index into `#files`, so
   * each `add` must call it exactly once.
   */
  readonly #names = new DestNameAllocator();
  readonly #layers: CarriedLayers;
  readonly #form: JoinedForm;
  readonly #attachments: EmbeddedFiles;
  readonly #outline: OutlineItem[] = [];
  /**
   * Pages added so far, which is also where the next file starts.
   */
  #pageCount = 0;
  #objectCount = 0;
  #hasLabels = false;

  constructor(private readonly document: PDFDocument) {
    this.#layers = new CarriedLayers(document);
    this.#form = new JoinedForm(document);
    this.#attachments = new EmbeddedFiles(document);
  }

  get starts(): readonly number[] {
    return this.#files.map(({ start }) => start);
  }

  /** What is still read in the end. */
  get streamsInUse(): ReadonlySet<PDFRef> {
    return this.#form.streamsInUse;
  }

  get renamed(): CombineResult["renamed"] {
    return this.#form.renamed;
  }

  /**
   * Copies one file behind those already added. The order matters: limits are checked before
   * anything is copied, and names get their new keys before the outline that uses them is moved.
   */
  add(name: string, file: PDFDocument, isSigned: boolean): void {
    const start = this.#pageCount;
    const pageCount = file.getPageCount();
    this.#pageCount += pageCount;
    // Adds the highest object number, not the number of objects present, so gaps in the numbering
    // count too. Two files that go up to 2,500,000 make 5,000,000 and are refused.
    this.#objectCount += file.context.largestObjectNumber;
    if (this.#objectCount > COMBINE_LIMITS.objects) {
      throw new PagesError("size", "The files have too many objects to combine.");
    }
    if (this.#pageCount > COMBINE_LIMITS.pages) {
      throw new PagesError("size", "The result would have more than 10000 pages.");
    }
    if (isSigned || hasSignature(file)) this.signed.push(name);
    const title = name.replace(/\.pdf$/i, "");
    const labels = readLabelRanges(file);
    // One file with labels of its own is enough for labels to be written for the whole; the others
    // then get plain page numbers.
    if (hasCustomLabels(pageLabels(pageCount, labels))) this.#hasLabels = true;
    completeWebAddresses(file);
    // Destinations are read before their pages become numbers.
    const outline = wholeOutline(file);
    const names = namedDestinationsOf(file);
    // A name that an earlier file took gets a number: the second "Intro" becomes "Intro_2".
    // Destinations on pages that the file doesn't have get no key.
    const keys = this.#names.assign(names, pageCount);
    const copier = new ObjectCopier(file, this.document, file.getPageIndices());
    this.#layers.add(file, copier, title);
    const pages = file.getPageIndices().map((index) => copier.copyPage(index));
    const nodes = pages.map((page) => pageNode(this.document, page));
    settleCopiedFields(nodes);
    for (const node of nodes) forgetStructure(node);
    this.#form.add(file, copier, nodes);
    for (const entry of new EmbeddedFiles(file).entries) {
      this.#attachments.add(this.#attachments.freeKey(entry.name), copier.copy(entry.value));
    }
    this.#addOutline(title, outline, start, keys);
    const added = { start, pages, names, keys, labels };
    this.#files.push(added);
    const nameKey = fileBaseKey(name);
    // When two files share a name, links from elsewhere to that name lead to the first one.
    if (!this.#filesByName.has(nameKey)) this.#filesByName.set(nameKey, added);
  }

  /**
   * Puts the file's outline under a new item with its title that opens its first page. Pages are
   * shifted at every depth: page 4 of a file that starts at 10 becomes 14.
   */
  #addOutline(title: string, items: readonly OutlineItem[], start: number, keys: ReadonlyMap<string, string>): void {
    // `nameUsed` is taken out of the item so that a former name can't slip through the spread. It
    // comes back only with its new key; without one the item keeps just its `dest`.
    const moved = ({ nameUsed, ...item }: OutlineItem): OutlineItem => {
      const key = nameUsed && keys.get(nameUsed.name);
      if (nameUsed && key !== undefined) this.#names.markUsed(key, nameUsed.asName);
      return {
        ...item,
        ...(nameUsed && key !== undefined && { nameUsed: { ...nameUsed, name: key } }),
        dest: item.dest && { ...item.dest, page: item.dest.page + start },
        source: null,
        children: item.children.map(moved),
      };
    };
    const top = makeOutlineItem(title, { page: start, left: null, top: null, zoom: null, fit: "Fit" });
    this.#outline.push({ ...top, children: items.map(moved) });
  }

  /**
   * The steps depend on each other. Links wait until all files are there, since one may lead to a
   * later file. Names come after the links, because remapping marks which keys are used as names.
   * Garbage is collected last, when everything needed is in place.
   */
  async finish(): Promise<void> {
    const { document } = this;
    setPages(
      document,
      this.#files.flatMap(({ pages }) => pages),
    );
    await this.#form.write();
    this.#layers.write();
    if (this.#attachments.entries.length > 0) this.#attachments.write();
    for (const file of this.#files) this.#remapLinks(file);
    this.#writeNames();
    writeOutlineTo(document, this.#outline, { keepNames: true });
    if (this.#hasLabels) writeLabelRanges(document, this.#files.flatMap(movedLabels));
    collectGarbage(document);
  }

  #remapLinks(file: CombinedFile): void {
    const nodes = file.pages.map((page) => pageNode(this.document, page));
    // Page numbers and names are resolved within the link's own file, so two files with the same
    // destination name don't mix. Only `remote` looks at other files, by the name in the link's
    // path.
    remapPageLinks(this.document, nodes, {
      pageRef: (page) => file.pages[page],
      named: (name) => file.names.get(name),
      keepName: (name, asName) => this.#keyObject(file, name, asName),
      remote: (path, destination) => this.#placeIn(this.#filesByName.get(fileBaseKey(path)), destination),
    });
  }

  /**
   * Gives the new key in the form the link had, a name object or a text string, and undefined when
   * the destination got no key. Marking it makes `#writeNames` list it under `Dests` too.
   */
  #keyObject({ keys }: CombinedFile, name: string, asName: boolean): PDFObject | undefined {
    const key = keys.get(name);
    if (key === undefined) return undefined;
    this.#names.markUsed(key, asName);
    return asName ? nameObject(key) : encodePdfText(key);
  }

  /** Where a link to another file leads now that this file is part of the same one. */
  #placeIn(file: CombinedFile | undefined, destination: PDFObject | undefined): PDFObject | undefined {
    // The path names none of the joined files, so there is no place to give.
    if (!file) return undefined;
    const name = destinationName(destination);
    // Asks for a text string, so the name tree is enough. A destination that got no key is written
    // out as page and view instead; a name that the file doesn't have gives undefined.
    if (name) return this.#keyObject(file, name.name, false) ?? this.#listFor(file, file.names.get(name.name));
    // Without a usable destination the link opens the file's first page.
    if (!(destination instanceof PDFArray)) return this.#listFor(file, { page: 0, view: [] });
    // Destinations in another file give the page as a number, not as a reference. `[3 /Fit]` leads
    // to the file's fourth page; anything but a number counts as page 0.
    const page = destination.size() > 0 ? destination.lookup(0) : undefined;
    return this.#listFor(file, {
      page: page instanceof PDFNumber ? page.asNumber() : 0,
      view: storedView(destination),
    });
  }

  #listFor({ pages }: CombinedFile, place: NamedDestination | undefined): PDFObject | undefined {
    // A page outside the file finds nothing here, and the result is undefined instead of a list
    // without a page.
    const page = place && pages[place.page];
    return place && page && listWithView(this.document, page, place.view);
  }

  #writeNames(): void {
    const { catalog, context } = this.document;
    const entries = this.#names.given.map(({ key, file, destination }) => {
      // Both lookups rely on `DestNameAllocator`: it gives keys only for pages within the file,
      // and counts files in the order of `#files`.
      const list = listWithView(this.document, this.#files[file].pages[destination.page], destination.view);
      return { name: key, key: encodePdfText(key), value: context.register(list) };
    });
    if (entries.length === 0) return;
    const trees = catalog.lookup(PDFName.of("Names"));
    // An existing dictionary is extended, not replaced, so other trees in it, such as that of
    // attached files, stay.
    const names = trees instanceof PDFDict ? trees : context.obj({});
    names.set(PDFName.of("Dests"), context.register(buildNameTree(context, entries)));
    catalog.set(PDFName.of("Names"), names);
    const usedAsNames = entries.filter(({ name }) => this.#names.usedAsNames.has(name));
    if (usedAsNames.length === 0) return;
    // Links that use name objects are looked up in the catalog's `Dests` dictionary, not in the
    // name tree. Both point to the same registered list.
    const dests = context.obj({});
    for (const { name, value } of usedAsNames) dests.set(nameObject(name), value);
    catalog.set(PDFName.of("Dests"), context.register(dests));
  }
}

/**
 * The names that pages had, as "A-101". Pages without one are called by their number in the whole: files that each began
 * anew would have many pages of one name, and whoever typed it came to another one.
 */
function movedLabels({ start, pages, labels }: CombinedFile): LabelRange[] {
  // Numbers pages by their place in the whole: a file that starts at 10 begins with "11".
  const plain: LabelRange = { start, style: "decimal", prefix: "", first: start + 1 };
  if (!hasCustomLabels(pageLabels(pages.length, labels))) return [plain];
  // Ranges move by the file's start: 0 and 2 become 5 and 7 in a file that starts at 5. If the
  // first range begins later, the plain one covers the pages before it, which would otherwise go
  // on with the labels of the previous file.
  return [
    ...(labels[0]?.start === 0 ? [] : [plain]),
    ...labels.map((range) => ({ ...range, start: range.start + start })),
  ];
}

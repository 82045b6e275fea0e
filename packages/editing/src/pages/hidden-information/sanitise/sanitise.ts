import { dictEntry, entryOf, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { removeUnannotated } from "@quorvel/annotations/pdf/writing/drawingEntries";
import { PDFArray, PDFDict, type PDFDocument, PDFName, PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { forEachDictionary } from "../../content/streams/dictionaryWalk";
import { hasTriggers } from "../../files/document-facts/archiveRules";
import { collectGarbage, severReferences } from "../../frame/collectGarbage";
import { loadPdfToChange, refuseLargeInput, savePdf } from "../../frame/loadAndSavePdf";
import { emptySignatureFields } from "../../frame/signatures";
import { flattenNameTree } from "../../navigation/destinations/nameTree";
import { removeAnnotations, removeThumbnails } from "../annotations";
import { removeTextsOfNothing } from "../emptyMarks";
import { removeHiddenLayers } from "../hiddenLayers";
import { followEditedForms, removeTextsOf } from "../structureTexts";
import { removeInvisibleText } from "./invisibleText";
import { removePhotoNotes } from "./photoNotes";
import { removeActions, SCRIPTING_ACTIONS } from "./removeActions";

export const SANITISE_CATEGORIES = [
  "metadata",
  "layers",
  "markups",
  "attachments",
  "scripts",
  "forms",
  "bookmarks",
  "links",
  "hiddenText",
  "overlapping",
  "outsidePage",
] as const;

export type SanitiseCategory = (typeof SANITISE_CATEGORIES)[number];

/** What was removed from one page, and what could not be judged. */
export interface RemovedContent {
  readonly outsideBox: number;
  readonly covered: number;
  /** Parts that can't be read, and stay. */
  readonly unread?: number;
  /** On very large pages only the first items are judged and the rest is left. */
  readonly judged?: number;
  readonly left?: number;
}

/** Removes what lies outside a page or under other content. It leaves unused objects to be collected by the caller. */
export type HiddenContentRemover = (
  document: PDFDocument,
  pageIndex: number,
  options: { readonly outside: boolean; readonly covered: boolean; readonly collects: true },
) => RemovedContent | Promise<RemovedContent>;

/** Every category is on unless it is exactly false. */
export interface SanitiseOptions extends Readonly<Partial<Record<SanitiseCategory, boolean>>> {
  /** Signatures are removed then, since they don't survive. */
  readonly allowSigned?: boolean;
  readonly geometry?: HiddenContentRemover;
}

export interface SanitiseResult {
  readonly bytes: Uint8Array;
  /** One count for each category that was on. */
  readonly removed: Readonly<Partial<Record<SanitiseCategory | "signatures", number>>>;
  /** Places that could not be read and may still hold something. */
  readonly unread?: number;
  /** Pages that were judged only in part. */
  readonly partial?: { readonly pages: number; readonly judged: number; readonly left: number };
}

/** Removes what a reader of a drawing doesn't see but what travels with its file. */
export async function sanitise(bytes: Uint8Array, options: SanitiseOptions = {}): Promise<SanitiseResult> {
  refuseLargeInput(bytes);
  const document = await loadPdfToChange(bytes, options.allowSigned);
  const sanitiser = new Sanitiser(document, options);
  await sanitiser.run();
  const { removed, unread, partial } = sanitiser;
  return {
    bytes: await savePdf(document),
    removed,
    ...(unread > 0 && { unread }),
    ...(partial.pages > 0 && { partial }),
  };
}

const MAX_BOOKMARKS = 1_000_000;

/**
 * The small picture of a page may be older than the page, and show what was there. The last two tell of the files that were
 * placed on a page: their paths, and what made them.
 */
const METADATA_KEYS = ["Metadata", "PieceInfo", "Thumb", "SpiderInfo", "PTEX.FileName", "PTEX.InfoDict"];

class Sanitiser {
  readonly removed: Partial<Record<SanitiseCategory | "signatures", number>> = {};
  readonly partial = { pages: 0, judged: 0, left: 0 };
  unread = 0;
  readonly #dead = new Set<PDFRef>();

  constructor(
    private readonly document: PDFDocument,
    private readonly options: SanitiseOptions,
  ) {
    for (const category of SANITISE_CATEGORIES) if (options[category] !== false) this.removed[category] = 0;
  }

  async run(): Promise<void> {
    const { document } = this;
    if (this.options.allowSigned === true) this.removed.signatures = emptySignatureFields(document);
    if (this.#isOn("layers")) this.#removeLayers();
    if (this.#isOn("hiddenText")) this.#removeInvisibleText();
    await this.#removeByPlace();
    const takesContent = (["hiddenText", "overlapping", "outsidePage"] as const).some((one) => this.#isOn(one));
    if (takesContent) {
      followEditedForms(document, this.#dead);
      removeTextsOfNothing(document);
    }
    this.#removeAnnotations();
    if (this.#isOn("forms")) this.#deleteFromCatalog("AcroForm");
    if (this.#isOn("attachments")) this.#removeAttachments();
    if (this.#isOn("bookmarks")) this.#removeBookmarks();
    if (this.#isOn("scripts")) this.#removeDocumentScripts();
    if (this.#isOn("links")) this.#deleteFromCatalog("URI"); // the address that those of the links began with
    this.#removeEntries();
    if (this.#isOn("metadata")) {
      this.#removeInfo();
      this.#count("metadata", removePhotoNotes(this.document));
    }
    removeTextsOf(document, this.#dead);
    severReferences(document, this.#dead);
    collectGarbage(document);
  }

  #isOn(category: SanitiseCategory): boolean {
    return this.removed[category] !== undefined;
  }

  #count(category: SanitiseCategory, number: number): void {
    this.removed[category] = (this.removed[category] ?? 0) + number;
  }

  #removeLayers(): void {
    const { removed, unread } = removeHiddenLayers(this.document, this.#dead);
    this.#count("layers", removed);
    this.unread += unread;
  }

  #removeInvisibleText(): void {
    const { removed, unread } = removeInvisibleText(this.document);
    this.#count("hiddenText", removed);
    this.unread += unread;
    if (removed > 0) removeThumbnails(this.document);
  }

  async #removeByPlace(): Promise<void> {
    const { geometry } = this.options;
    const [outside, covered] = [this.#isOn("outsidePage"), this.#isOn("overlapping")];
    if (!geometry || !(outside || covered)) return;
    let total = 0;
    for (let page = 0; page < this.document.getPageCount(); page++) {
      const result = await geometry(this.document, page, { outside, covered, collects: true });
      if (outside) this.#count("outsidePage", result.outsideBox);
      if (covered) this.#count("overlapping", result.covered);
      total += result.outsideBox + result.covered;
      this.unread += result.unread ?? 0;
      if (!result.left) continue;
      this.partial.pages++;
      this.partial.judged += result.judged ?? 0;
      this.partial.left += result.left;
    }
    if (total > 0) removeThumbnails(this.document);
  }

  #removeAnnotations(): void {
    let isAnyRemoved = false;
    removeAnnotations(
      this.document,
      (annotation) => {
        const subtype = nameEntry(annotation, "Subtype");
        const category = this.#categoryOf(subtype);
        if (!this.#isOn(category)) return false;
        if (subtype !== "Popup") this.#count(category, 1);
        isAnyRemoved = true;
        return true;
      },
      this.#dead,
    );
    // Those that were taken off their pages earlier may still be kept by the tags of the document.
    for (const [ref, object] of this.document.context.enumerateIndirectObjects()) {
      const isAnnotation = object instanceof PDFDict && nameEntry(object, "Type") === "Annot";
      if (isAnnotation && this.#isOn(this.#categoryOf(nameEntry(object, "Subtype")))) this.#dead.add(ref);
    }
    if (isAnyRemoved) removeThumbnails(this.document);
    if (this.#isOn("markups")) this.#count("markups", removeUnannotated(this.document));
  }

  #categoryOf(subtype: string | null): SanitiseCategory {
    if (subtype === "Widget") return "forms";
    if (subtype === "Link") return "links";
    return subtype === "FileAttachment" && this.#isOn("attachments") ? "attachments" : "markups";
  }

  /** Whatever else leads to the object is severed, too. */
  #deleteFromCatalog(key: string): void {
    const { catalog } = this.document;
    const value = catalog.get(PDFName.of(key));
    if (value instanceof PDFRef) this.#dead.add(value);
    catalog.delete(PDFName.of(key));
  }

  #removeAttachments(): void {
    const files = this.#removeNameTree("EmbeddedFiles");
    this.#count("attachments", files.length);
    for (const { value } of files) if (value instanceof PDFRef) this.#dead.add(value);
    this.#deleteFromCatalog("Collection"); // the list of the files that a portfolio opens with
  }

  #removeNameTree(key: string) {
    const names = dictEntry(this.document.catalog, "Names");
    const tree = names && dictEntry(names, key);
    names?.delete(PDFName.of(key));
    return tree ? flattenNameTree(tree).entries : [];
  }

  #removeBookmarks(): void {
    const { catalog } = this.document;
    const outlines = dictEntry(catalog, "Outlines");
    this.#count("bookmarks", outlines ? countBookmarks(outlines) : 0);
    this.#deleteFromCatalog("Outlines");
    if (nameEntry(catalog, "PageMode") === "UseOutlines") catalog.set(PDFName.of("PageMode"), PDFName.of("UseNone"));
  }

  #removeDocumentScripts(): void {
    const { catalog } = this.document;
    const names = dictEntry(catalog, "Names");
    if (names?.has(PDFName.of("JavaScript"))) {
      this.#count("scripts", Math.max(1, this.#removeNameTree("JavaScript").length));
    }
    if (!(entryOf(catalog, "OpenAction") instanceof PDFDict)) return;
    catalog.delete(PDFName.of("OpenAction"));
    this.#count("scripts", 1);
  }

  /** What any dictionary of the file may hold. */
  #removeEntries(): void {
    const [scripts, links, metadata, attachments] = (["scripts", "links", "metadata", "attachments"] as const).map(
      (category) => this.#isOn(category),
    );
    if (!(scripts || links || metadata || attachments)) return;
    const kinds = new Set([...(scripts ? SCRIPTING_ACTIONS : []), ...(links ? ["URI"] : [])]);
    const isWhole = forEachDictionary(this.document, (dict) => {
      if (attachments && listsFiles(dict)) dict.delete(PDFName.of("AF"));
      if (scripts && hasTriggers(dict)) this.#count("scripts", deleteEntries(dict, ["AA"]));
      if (kinds.size > 0) this.#count(scripts ? "scripts" : "links", removeActions(dict, kinds));
      if (metadata) this.#count("metadata", deleteEntries(dict, METADATA_KEYS));
    });
    if (!isWhole) this.unread++;
  }

  #removeInfo(): void {
    const { context } = this.document;
    const { Info } = context.trailerInfo;
    if (!Info) return;
    const info = context.lookup(Info);
    this.#count("metadata", info instanceof PDFDict ? info.keys().length : 1);
    if (Info instanceof PDFRef) this.#dead.add(Info);
    context.trailerInfo.Info = undefined;
  }
}

function deleteEntries(dict: PDFDict, keys: readonly string[]): number {
  return keys.filter((key) => dict.delete(PDFName.of(key))).length;
}

/** Whether a dictionary names files that belong to it. In lists of fonts and the like the same key is but a name. */
function listsFiles(dict: PDFDict): boolean {
  const value = entryOf(dict, "AF");
  const files = value instanceof PDFArray ? value.asArray().map((_, index) => value.lookup(index)) : [value];
  return files.some((file) => file instanceof PDFDict && ["EF", "F", "UF"].some((key) => file.has(PDFName.of(key))));
}

function countBookmarks(outlines: PDFDict): number {
  const seen = new Set<unknown>([outlines]);
  const pending = [entryOf(outlines, "First")];
  while (pending.length > 0 && seen.size <= MAX_BOOKMARKS) {
    const item = pending.pop();
    if (!(item instanceof PDFDict) || seen.has(item)) continue;
    seen.add(item);
    pending.push(entryOf(item, "Next"), entryOf(item, "First"));
  }
  return seen.size - 1;
}

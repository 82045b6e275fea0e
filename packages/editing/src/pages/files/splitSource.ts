/*
 * Prepares a loaded document once and then makes any number of files from chosen pages of it. The
 * constructor reads outline, labels, named places and form, and changes the document so that it
 * can be copied in pieces. Each build starts an empty document and copies pages, catalog, form,
 * places and structure through one copier, which the steps share. Links are settled after that,
 * when both the old and the new annotations exist, and unused objects are removed last, just
 * before saving. Page numbers are those of the source, while a place is a position in the part.
 */
import { dictEntry, entryOf, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFDict, PDFDocument, PDFName, type PDFObject, textString } from "@quorvel/pdf/library/pdfLibrary";
import { collectGarbage } from "../frame/collectGarbage";
import { arrayEntry } from "../frame/dictionaryEntries";
import { savePdf } from "../frame/loadAndSavePdf";
import { ObjectCopier, SourcePageRefs } from "../frame/objectCopier";
import { setPages } from "../frame/pageTree";
import { clearSignatures } from "../frame/signatures";
import { type Destination, DestinationLookup, resolveDest } from "../navigation/destinations/destination";
import { settleNumberedPages } from "../navigation/destinations/numberedPages";
import { destinationPlace } from "../navigation/destinations/remapLinks";
import type { OutlineItem } from "../navigation/outlines/outlineItem";
import { writeOutlineTo } from "../navigation/outlines/writing";
import { markLayersToSplit } from "../sequence/apply-plan/carriedLayers";
import { pruneEmptyFields } from "../sequence/apply-plan/copiedFields";
import { labelsByPage, type PageLabel } from "../sequence/labelTexts";
import { isJustNumber, rangesOfPages, readLabelRanges, writeLabelRanges } from "../sequence/pageLabels";
import { NamedPlaces, SharedForm } from "./pageShares";
import { outlineForPart } from "./splitParts";
import { StructureTags } from "./structureTags";
import { wholeOutline } from "./wholeOutline";

/** The part that each page is in, and its place there. */
export type PageHomes = ReadonlyMap<number, { readonly name: string; readonly place: number }>;

/** What became of the links of a part that led to pages elsewhere. */
export interface PartLinks {
  /**
   * Links that now open the file of another part.
   */
  remote: number;
  /**
   * Link annotations that were taken off the pages. Buttons that only lost their action aren't
   * counted.
   */
  dropped: number;
}

/** What a part gets anew, or can't have: it isn't what was signed. */
const OWN_ENTRIES = ["Type", "Pages", "Outlines", "PageLabels", "Perms", "StructTreeRoot", "AcroForm"].map((key) =>
  PDFName.of(key),
);
/**
 * Serves for both spots that can hold named places: the Names dictionary and the catalog itself.
 */
const DESTS = PDFName.of("Dests");

/** A document that parts are taken from. It is read once, and each part takes only what belongs to its own pages. */
export class SplitSource {
  readonly pageCount: number;
  readonly outline: readonly OutlineItem[];
  readonly #labels: readonly PageLabel[];
  readonly #lookup: DestinationLookup;
  readonly #tags: StructureTags;
  readonly #pages: SourcePageRefs;
  readonly #form: SharedForm | null;
  readonly #places: NamedPlaces | null;

  /**
   * The order matters, as the steps change the document that later ones read. Page numbers in
   * destinations are settled first, because a number would mean another page in a part, whereas a
   * reference can follow its page.
   */
  constructor(private readonly document: PDFDocument) {
    this.pageCount = document.getPageCount();
    settleNumberedPages(document);
    this.outline = wholeOutline(document);
    this.#labels = labelsByPage(this.pageCount, readLabelRanges(document));
    // Has to be made before the named places are deleted below, since each build still resolves
    // links by name with it.
    this.#lookup = new DestinationLookup(document);
    this.#tags = new StructureTags(document);
    clearSignatures(document);
    markLayersToSplit(document);
    this.#pages = new SourcePageRefs(document);
    const form = dictEntry(document.catalog, "AcroForm");
    this.#form = form && new SharedForm(form, this.#pages);
    const { names } = this.#lookup;
    // With more names than are read, each part gets them all.
    this.#places = names.isWhole ? new NamedPlaces(document, names) : null;
    // The entries then stay in the catalog, and each build copies them like other entries.
    if (!this.#places) return;
    // What is deleted here would otherwise be copied whole into each part; the build adds just the
    // places that belong to its pages.
    dictEntry(document.catalog, "Names")?.delete(DESTS);
    document.catalog.delete(DESTS);
  }

  /** A file of these pages. With homes, links to pages of other parts lead to these parts' files. */
  async build(
    pages: readonly number[],
    others: { readonly homes: PageHomes; readonly name: string } | null = null,
  ): Promise<{ readonly bytes: Uint8Array; readonly links: PartLinks }> {
    const { document } = this;
    // Starts without default metadata, since the Info of the source is copied in below.
    const part = await PDFDocument.create({ updateMetadata: false });
    const copier = new ObjectCopier(document, part, pages, this.#pages);
    // References in the source, in the order of the part; form, places and structure use them to
    // tell what belongs here.
    const refs = pages.map((page) => this.#pages.refs[page]);
    setPages(
      part,
      pages.map((page) => copier.copyPage(page)),
    );
    for (const [key, value] of document.catalog.entries()) {
      // Takes over entries such as Lang unchanged. Names can be compared this way because equal
      // ones are the same object.
      if (!OWN_ENTRIES.includes(key)) part.catalog.set(key, copier.copy(value));
    }
    if (this.#form) part.catalog.set(PDFName.of("AcroForm"), this.#form.copyTo(part, copier, refs));
    this.#places?.copyTo(part, copier, refs);
    this.#tags.copyTo(part, copier, refs);
    const info = document.context.trailerInfo.Info;
    if (info) part.context.trailerInfo.Info = copier.copy(info);
    const links = new LinkSettler(part, pages, this.#lookup, others?.homes ?? null);
    for (const [place, page] of pages.entries()) {
      links.settle(document.getPages()[page].node, part.getPages()[place].node, copier);
    }
    pruneEmptyFields(part);
    const labels = this.#labels;
    // Labels are written if at least one page has more than its number. Page 1 labelled "2" gets
    // none when it is alone and so shows as 1, but beside a page A-101 the labels of both are
    // written.
    if (!pages.every((page) => isJustNumber(labels[page], page))) {
      writeLabelRanges(part, rangesOfPages(labels, pages));
    }
    writeOutlineTo(part, outlineForPart(this.outline, pages), { keepNames: true });
    // Comes after all changes: a link that was dropped is only out of its page's list until then,
    // and its objects would still be saved.
    collectGarbage(part);
    return { bytes: await savePdf(part), links: links.count };
  }
}

/** Leads the links of a part's pages to where their targets are now, or takes them away. */
class LinkSettler {
  readonly count: PartLinks = { remote: 0, dropped: 0 };
  /**
   * From a page of the source to its position in the part.
   */
  readonly #places: ReadonlyMap<number, number>;

  constructor(
    private readonly part: PDFDocument,
    pages: readonly number[],
    private readonly lookup: DestinationLookup,
    private readonly homes: PageHomes | null,
  ) {
    this.#places = new Map(pages.map((page, place) => [page, place]));
  }

  /**
   * Goes through the source's annotations beside their copies. Targets are read from the source,
   * as the lookup knows its pages, and changes are made only to the copy.
   */
  settle(page: PDFDict, copiedPage: PDFDict, copier: ObjectCopier): void {
    const former = arrayEntry(page, "Annots")?.asArray() ?? [];
    const dead = new Set<PDFObject>();
    for (const entry of former) {
      const annotation = page.context.lookup(entry);
      // Must give the same entry that the copied page already lists, because the filter below
      // finds dead links by comparing entries.
      const copiedEntry = copier.copy(entry);
      const copy = this.part.context.lookup(copiedEntry);
      if (!(annotation instanceof PDFDict && copy instanceof PDFDict) || this.#settleLink(annotation, copy)) continue;
      // A link without a target is nothing but a dead area, so it goes altogether.
      if (nameEntry(copy, "Subtype") === "Link") dead.add(copiedEntry);
      // A button stays where it is, only without what it did.
      else copy.delete(PDFName.of("A"));
    }
    const list = arrayEntry(copiedPage, "Annots");
    // Leaves the list untouched when nothing died.
    if (!list || dead.size === 0) return;
    copiedPage.set(PDFName.of("Annots"), this.part.context.obj(list.asArray().filter((entry) => !dead.has(entry))));
    this.count.dropped += dead.size;
  }

  /** Answers whether the link still has a target. */
  #settleLink(annotation: PDFDict, copy: PDFDict): boolean {
    const { context } = this.part;
    const place = destinationPlace(annotation);
    // Annotations that don't lead to a place in the document, such as web links, are left as they
    // are.
    if (!place) return true;
    const destination = resolveDest(this.lookup, entryOf(place.holder, place.key));
    if (!destination) return false;
    const page = this.#places.get(destination.page);
    if (page !== undefined) return true;
    const home = this.homes?.get(destination.page);
    if (!home) return false;
    // Holds the bare file name without a folder, so the parts find each other as long as they lie
    // side by side.
    const file = { Type: "Filespec", F: textString(home.name), UF: textString(home.name) };
    // Another file's page can't be referred to as an object, so its place there is given as a
    // number counted from 0.
    const target = context.obj(remoteDestination(home.place, destination));
    lead(copy, context.obj({ Type: "Action", S: "GoToR", F: file, D: target, NewWindow: false }));
    this.count.remote++;
    return true;
  }
}

/**
 * A link may not have both a destination and an action, so the old destination has to go.
 */
function lead(link: PDFDict, action: PDFDict): void {
  link.delete(PDFName.of("Dest"));
  link.set(PDFName.of("A"), action);
}

/**
 * Puts the values in the order that PDF sets for each kind of view; FitR, for one, wants left,
 * bottom, right, top.
 */
function remoteDestination(page: number, destination: Destination): (number | string | null)[] {
  const { fit, left, top, zoom, right, bottom } = destination;
  if (fit === "XYZ") return [page, fit, left, top, zoom];
  // Without both corners the rectangle is incomplete, and the whole page is shown instead.
  if (fit === "FitR" && typeof right === "number" && typeof bottom === "number")
    return [page, fit, left, bottom, right, top];
  // The kinds that aren't handled above, such as FitV, also end up as the whole page.
  return fit === "FitH" || fit === "FitBH" ? [page, fit, top] : [page, "Fit"];
}

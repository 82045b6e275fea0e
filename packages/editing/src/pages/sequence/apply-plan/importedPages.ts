import { dictsEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { type PDFDocument, PDFName, type PDFPageLeaf, type PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { loadPdf } from "../../frame/loadAndSavePdf";
import { ObjectCopier } from "../../frame/objectCopier";
import { PagesError } from "../../frame/pagesError";
import { pageNode } from "../../frame/pageTree";
import { type NamedDestination, namedDestinationsOf } from "../../navigation/destinations/remapLinks";
import type { OutlineItem } from "../../navigation/outlines/outlineItem";
import { OUTLINE_LIMITS, readOutlineFrom } from "../../navigation/outlines/readOutline";
import { completeWebAddresses } from "../../navigation/webAddresses";
import { labelsByPage, type PageLabel } from "../labelTexts";
import { isJustNumber, readLabelRanges } from "../pageLabels";
import type { PagePlan } from "../pagePlan";
import { CarriedLayers } from "./carriedLayers";
import { settleCopiedFields } from "./copiedFields";
import type { JoinedForm } from "./joinedForm";

/** What came from one of the files that a plan takes pages of. Its pages are counted from 0. */
export interface ImportedFile {
  readonly source: number;
  /** The copies of its pages, by their place in that file. */
  readonly pages: ReadonlyMap<number, PDFRef>;
  readonly names: ReadonlyMap<string, NamedDestination>;
  readonly outline: readonly OutlineItem[];
  /** By the pages' places in that file; none where they only say these. */
  readonly labels: readonly PageLabel[];
}

/** What gathers the bookmarks and layers of a file. */
export function titleOfSource(name: string | null | undefined, source: number): string {
  return name?.replace(/\.pdf$/i, "") || `Inserted file ${source + 1}`;
}

/** Copies the pages that a plan takes from other files. They and their fields aren't among the document's yet. */
export async function importPages(
  document: PDFDocument,
  { slots }: PagePlan,
  sources: readonly Uint8Array[],
  sourceNames: readonly (string | null)[],
  form: JoinedForm,
): Promise<ReadonlyMap<number, ImportedFile>> {
  const wanted = new Map<number, Set<number>>();
  for (const slot of slots) {
    if (slot.kind !== "import") continue;
    wanted.set(slot.source, (wanted.get(slot.source) ?? new Set()).add(slot.index));
  }
  const layers = new CarriedLayers(document);
  const files = new Map<number, ImportedFile>();
  for (const [source, pages] of wanted) {
    if (!sources[source]) throw new PagesError("not-found", "A file to insert pages from is missing.");
    const title = titleOfSource(sourceNames[source], source);
    files.set(source, importFrom(document, await loadPdf(sources[source]), source, title, pages, layers, form));
  }
  layers.write();
  return files;
}

function importFrom(
  document: PDFDocument,
  file: PDFDocument,
  source: number,
  title: string,
  wanted: ReadonlySet<number>,
  layers: CarriedLayers,
  form: JoinedForm,
): ImportedFile {
  const pageCount = file.getPageCount();
  const missing = [...wanted].find((index) => !file.getPages()[index]);
  if (missing !== undefined) {
    throw new PagesError("range", `The other file has no page ${missing + 1} (it has ${pageCount}).`);
  }
  completeWebAddresses(file);
  // Destinations are read before their pages become numbers.
  const outline = readOutlineFrom(file, OUTLINE_LIMITS).items;
  const names = namedDestinationsOf(file);
  const copier = new ObjectCopier(file, document, wanted);
  layers.add(file, copier, title);
  const pages = new Map(Array.from(wanted, (index) => [index, copier.copyPage(index)]));
  const nodes = Array.from(pages.values(), (ref) => pageNode(document, ref));
  settleCopiedFields(nodes);
  for (const node of nodes) forgetStructure(node);
  form.add(file, copier, nodes);
  const labels = labelsByPage(pageCount, readLabelRanges(file));
  return { source, pages, names, outline, labels: labels.every(isJustNumber) ? [] : labels };
}

/** These numbers lead into the tags of the file that a page is from; here they would name the tags of other pages. */
export function forgetStructure(page: PDFPageLeaf): void {
  page.delete(PDFName.of("StructParents"));
  for (const annotation of dictsEntry(page, "Annots")) annotation.delete(PDFName.of("StructParent"));
}

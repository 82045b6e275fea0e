import type { FileEnd } from "@quorvel/pdf/files/continuedFile";
import { resolveValue } from "@quorvel/pdf/files/page-copy/pageCopySource";
import { type PageLeaf, pageTreeLeaves } from "@quorvel/pdf/files/page-copy/pageTree";
import type { RangedPdfReader } from "@quorvel/pdf/files/ranged-reader/rangedPdfReader";
import { loadPdfAsIs, type PDFDocument, PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import {
  isDictValue,
  isNameValue,
  isRefValue,
  type PdfRef,
  type PdfValue,
  refValue,
} from "@quorvel/pdf/objects/syntax/pdfValue";
import { LAYER_HIDDEN_KEY, OWN_APPEARANCE_KEY, OWN_XFDF_KEY } from "../ownKeys";
import { pageAnnotations } from "../reading/markupEntries";
import type { ForeignObjects } from "./foreignObjects";
import { PartialCopy } from "./partialCopy";
import type { SettledMarkups } from "./settledMarkups";

export interface MarkedPartOptions {
  /** Annotations that may be read, on all pages together. */
  readonly maxAnnotations: number;
  /** The pages that are to get other viewports, counted from 0. */
  readonly measuredPages: ReadonlySet<number>;
  /** The annotations that may be as they were read. They are read though no page may list them. */
  readonly asRead: ReadonlyMap<string, PDFRef>;
  /** The markup of which an annotation of a page is still right without being looked into; null for any other. */
  readonly intactId: (page: number, ref: PDFRef) => string | null;
  /** The markups that other programs are not to show, since their layer is hidden. */
  readonly hiddenByLayer?: ReadonlySet<string>;
  /** Of a file in memory: the objects that this program has never written, which are then not read for their markups. */
  readonly foreign: ForeignObjects | null;
  /** Of which annotations the appearances are read: only of those that keep another program's, unless it is of all. */
  readonly looks: "all" | "others";
  /** Given a document with the pages alone. */
  readonly settledMarkups: (pages: PDFDocument) => Promise<SettledMarkups>;
}

export interface MarkedPart {
  readonly document: PDFDocument;
  /** The annotations that were left out because they are right as they are, with the ids of their markups. */
  readonly settled: ReadonlyMap<PDFRef, string>;
  /** As `settled`, for those that other programs wrote. */
  readonly intact: ReadonlyMap<PDFRef, string>;
}

/**
 * Opens what markups touch in a file, as if it were all of it: the catalog, the pages and their annotations, without what
 * is painted. Throws when any of it can't be read.
 */
export async function openMarkedPart(
  reader: RangedPdfReader,
  { root, size }: FileEnd,
  { maxAnnotations, measuredPages, asRead, intactId, hiddenByLayer, foreign, looks, settledMarkups }: MarkedPartOptions,
): Promise<MarkedPart> {
  const copy = new PartialCopy(reader);
  const leaves = await pagesOf(copy, root);
  const lists: (readonly PdfValue[])[] = [];
  for (const { dict } of leaves) lists.push(await listAt(copy, dict.entries.get("Annots")));
  if (lists.flat().length > maxAnnotations) throw new Error("too many annotations");
  for (const page of measuredPages) await takeViewports(copy, leaves[page]?.dict.entries.get("VP"));

  const markups = await settledMarkups(await loadPdfAsIs(copy.bytes(root, size)));
  const settled = new Map<PDFRef, string>();
  const intact = new Map<PDFRef, string>();
  const listings = countedRefs(lists.flat());
  const isUnread = (page: number, entry: PdfValue) => {
    const ref = foreign && isRefValue(entry) && foreign.has(entry) ? refOf(entry) : null;
    const id = ref && listings.get(ref) === 1 ? intactId(page, ref) : null;
    if (ref && id !== null && !hiddenByLayer?.has(id)) intact.set(ref, id);
    return ref !== null && intact.has(ref);
  };
  for (const [page, list] of lists.entries()) {
    const read = list.filter((entry) => !isUnread(page, entry));
    await copy.takeListed(read, (entry, text) => {
      const ref = refOf(entry);
      const isOthers = listings.get(ref) === 1 && !text.includes(OWN_XFDF_KEY);
      const intactMarkup = isOthers ? intactId(page, ref) : null;
      const found = intactMarkup ?? markups.idOf(page, text);
      const isHidden = text.includes(LAYER_HIDDEN_KEY);
      const id = found !== null && isHidden === (hiddenByLayer?.has(found) ?? false) ? found : null;
      if (id !== null) (intactMarkup === null ? settled : intact).set(ref, id);
      return id !== null;
    });
    const isLeftOut = (entry: PdfValue) => isRefValue(entry) && (settled.has(refOf(entry)) || intact.has(refOf(entry)));
    for (const annotation of list.filter((entry) => !isLeftOut(entry))) await takeLook(copy, annotation, looks);
  }
  const unlisted = [...asRead.values()].filter((ref) => !listings.has(ref));
  const unlistedRefs = unlisted.map((ref) => refValue(ref.objectNumber, ref.generationNumber));
  await copy.takeListed(unlistedRefs, () => false);
  const document = await loadPdfAsIs(copy.bytes(root, size));
  const pages = document.getPages();
  const isSameTree = pages.length === leaves.length && pages.every(({ ref }, i) => ref.objectNumber === leaves[i].num);
  const hasSameLists = pages.every(({ node }, i) => pageAnnotations(node).length === lists[i].length);
  if (!isSameTree || !hasSameLists) throw new Error("the pages read in two ways");
  return { document, settled, intact };
}

/** How often the pages list each annotation. */
function countedRefs(entries: readonly PdfValue[]): Map<PDFRef, number> {
  const counts = new Map<PDFRef, number>();
  for (const ref of entries.filter(isRefValue).map(refOf)) counts.set(ref, (counts.get(ref) ?? 0) + 1);
  return counts;
}

function refOf({ num, gen }: PdfRef): PDFRef {
  return PDFRef.of(num, gen);
}

async function takeLook(copy: PartialCopy, stored: PdfValue, wanted: MarkedPartOptions["looks"]): Promise<void> {
  const annotation = await resolveValue(copy, stored);
  if (!isDictValue(annotation)) return;
  const subtype = annotation.entries.get("Subtype");
  const isStamp = isNameValue(subtype) && subtype.name === "Stamp";
  if (wanted === "others" && !isStamp && !annotation.entries.has(OWN_APPEARANCE_KEY)) return;
  const looks = await resolveValue(copy, annotation.entries.get("AP"));
  if (isDictValue(looks)) await resolveValue(copy, looks.entries.get("N"));
}

async function pagesOf(copy: PartialCopy, root: PdfRef): Promise<PageLeaf[]> {
  const catalog = (await copy.get(root.num))?.value;
  const tree = isDictValue(catalog) && !catalog.entries.has("Encrypt") ? catalog.entries.get("Pages") : undefined;
  if (!isRefValue(tree)) throw new Error("the file has no catalog that can be updated");
  const { leaves } = await pageTreeLeaves(copy, tree);
  if (leaves.length === 0) throw new Error("the file has no pages");
  return leaves;
}

/** What stands there and is no list is one entry of it, as for `pageAnnotations`. */
async function listAt(copy: PartialCopy, stored: PdfValue | undefined): Promise<readonly PdfValue[]> {
  const list = (await resolveValue(copy, stored)) ?? [];
  return Array.isArray(list) ? list : [stored!];
}

/** Which of a page's viewports stay depends on their measures. */
async function takeViewports(copy: PartialCopy, stored: PdfValue | undefined): Promise<void> {
  const viewports = await resolveValue(copy, stored);
  if (!Array.isArray(viewports)) return;
  for (const entry of viewports) {
    const viewport = await resolveValue(copy, entry);
    if (isDictValue(viewport)) await resolveValue(copy, viewport.entries.get("Measure"));
  }
}

import { type PageLeaf, pageTreeLeaves, resolveValue } from "@quorvel/pdf/files/page-copy";
import type { RangedPdfReader } from "@quorvel/pdf/files/ranged-reader";
import { loadPdf, type PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { isDictValue, isRefValue, type PdfRef, type PdfValue } from "@quorvel/pdf/objects/syntax";
import type { UpdateTarget } from "../writing/fileUpdate";
import { PartialCopy } from "./partialCopy";

export interface MarkedPartOptions {
  /** Annotations that may be read, on all pages together. */
  readonly maxAnnotations: number;
  /** The pages that are to get other viewports, counted from 0. */
  readonly measuredPages: ReadonlySet<number>;
}

/**
 * Opens what markups touch in a file, as if it were all of it: the catalog, the pages and their annotations, without what
 * is painted. Throws when any of it can't be read.
 */
export async function openMarkedPart(
  reader: RangedPdfReader,
  { root, size }: UpdateTarget,
  { maxAnnotations, measuredPages }: MarkedPartOptions,
): Promise<PDFDocument> {
  const copy = new PartialCopy(reader);
  const leaves = await pagesOf(copy, root);
  const annotations: PdfValue[] = [];
  for (const [page, { dict }] of leaves.entries()) {
    for (const annotation of await listAt(copy, dict.entries.get("Annots"))) annotations.push(annotation);
    if (annotations.length > maxAnnotations) throw new Error("too many annotations");
    if (measuredPages.has(page)) await takeViewports(copy, dict.entries.get("VP"));
  }
  await copy.takeListed(annotations);
  const document = await loadPdf(copy.bytes(root, size));
  const pages = document.getPages();
  const isSameTree = pages.length === leaves.length && pages.every(({ ref }, i) => ref.objectNumber === leaves[i].num);
  if (!isSameTree) throw new Error("the page tree reads in two ways");
  return document;
}

async function pagesOf(copy: PartialCopy, root: PdfRef): Promise<PageLeaf[]> {
  const catalog = (await copy.get(root.num))?.value;
  const tree = isDictValue(catalog) && !catalog.entries.has("Encrypt") ? catalog.entries.get("Pages") : undefined;
  if (!isRefValue(tree)) throw new Error("the file has no catalog that can be updated");
  const { leaves } = await pageTreeLeaves(copy, tree);
  if (leaves.length === 0) throw new Error("the file has no pages");
  return leaves;
}

async function listAt(copy: PartialCopy, stored: PdfValue | undefined): Promise<readonly PdfValue[]> {
  const list = (await resolveValue(copy, stored)) ?? [];
  if (!Array.isArray(list)) throw new Error("not a list of annotations");
  return list;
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

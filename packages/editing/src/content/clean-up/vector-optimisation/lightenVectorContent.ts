/*
 * Loads a PDF, simplifies the paths of its pages and forms, and saves the result if that is
 * worthwhile. What lies outside the pages goes first, so that all later steps parse the content
 * that remains. The walker then sees every annotation and page before any form is rewritten,
 * because one use late in the file can still rule a form out. Old streams are deleted only after
 * all pages have their new content.
 */
import { PDFDict, PDFName, type PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { withContent } from "../../../pages/content/rewriting/rewriteContent";
import { loadPdf, savePdf } from "../../../pages/frame/loadAndSavePdf";
import { resolvedItems } from "../../../pages/frame/resolvedValues";
import { parseContentStream } from "../../stream/operations/parseContentStream";
import { serializeContent } from "../../stream/operations/serializeContent";
import { isContentWhole, pageContentBytes, pageResources, setPageContents } from "../../stream/pageContents";
import { contentRefs, deleteUnreachableObjects } from "../crop-and-unused/unreachableObjects";
import { dropSignatures } from "../dropSignatures";
import { removeHiddenContentOnPages } from "../hiddenContent";
import { FormWalker } from "./formWalker";
import { type LightenedOps, type LightenLimits, lightenOps } from "./lightenOps";

export interface LightCopyOptions extends LightenLimits {
  /** Whether what lies outside the pages goes as well. */
  readonly outside?: boolean;
  readonly maxForms?: number;
  readonly maxDepth?: number;
}

export interface LightCopyReport {
  readonly bytesBefore: number;
  readonly bytesAfter: number;
  /**
   * All pages of the file, whether or not they changed.
   */
  readonly pages: number;
  /**
   * Sums over pages and forms; a form adds its share once, however often it is drawn.
   */
  readonly pathsJoined: number;
  readonly duplicates: number;
  readonly noOps: number;
  readonly outsideBox: number;
  /** Pages with too much content to work on. */
  readonly skippedPages: number;
  /** Old content that was deleted. */
  readonly dropped: number;
  readonly formsLightened: number;
  /** Whether the file is given back as it was. */
  readonly kept: boolean;
  /** Pages and other content that could not be read, and stayed as they were. */
  readonly unread?: number;
}

export interface LightCopy {
  readonly bytes: Uint8Array;
  readonly report: LightCopyReport;
}

/** Makes a copy of a file with simpler linework that looks the same. */
export async function lightenVectorContent(bytes: Uint8Array, options: LightCopyOptions = {}): Promise<LightCopy> {
  const document = await loadPdf(bytes);
  const pages = document.getPages();
  const counts = { pathsJoined: 0, duplicates: 0, noOps: 0 };
  let [outsideBox, skippedPages, formsLightened, unread] = [0, 0, 0, 0];
  // Adds to the totals as well as answering, so it must be called just once for each result.
  const isLightened = (result: LightenedOps) => {
    counts.pathsJoined += result.pathsJoined;
    counts.duplicates += result.duplicates;
    counts.noOps += result.noOps;
    return result.pathsJoined + result.duplicates + result.noOps > 0;
  };
  if (options.outside !== false) {
    const removed = removeHiddenContentOnPages(
      document,
      pages.map((_, index) => index),
      { outside: true, covered: false },
    );
    for (const page of removed.pages) {
      outsideBox += page.outsideBox;
      unread += page.unread ?? 0;
    }
  }
  const walker = new FormWalker(document, options.maxForms, options.maxDepth);
  for (const { node } of pages) {
    for (const annotation of resolvedItems(document, node.get(PDFName.of("Annots")))) {
      if (annotation instanceof PDFDict) walker.walkAppearance(annotation);
    }
  }
  const oldContent: PDFRef[] = [];
  for (const { node } of pages) {
    const isWhole = isContentWhole(node);
    const ops = parseContentStream(pageContentBytes(node));
    // Comes before the check for whole content takes effect, so that forms used by a page that
    // stays as it is are still judged by that use.
    walker.walk(ops, pageResources(node), true, 0);
    const light = isWhole ? lightenOps(ops, options) : null;
    if (!light) unread++;
    else if (light.skipped) skippedPages++;
    else if (isLightened(light)) {
      // The references must be collected before `setPageContents` puts new content in their place.
      oldContent.push(...contentRefs(node));
      setPageContents(node, serializeContent(light.ops));
    }
  }
  // These operations were parsed during the walk, so nothing may rewrite the form streams between
  // the walk and this loop.
  for (const { ref, stream, ops } of walker.safe()) {
    const light = lightenOps(ops, options);
    if (light.skipped || !isLightened(light)) continue;
    // The new stream takes over the old reference, so everything that draws the form gets the
    // lighter one without being touched.
    document.context.assign(ref, withContent(document, stream, serializeContent(light.ops)));
    formsLightened++;
  }
  const dropped = deleteUnreachableObjects(
    document,
    oldContent,
    pages.map(({ ref }) => ref),
    { shared: true },
  );
  // A signature covers the bytes of the file it was made for and cannot hold for the rewritten
  // copy.
  dropSignatures(document);
  const saved = await savePdf(document);
  // A copy that is no smaller is discarded, unless something outside the pages was removed. With
  // 1000 bytes before and 1000 after, the input is returned; if `outsideBox` is 3, the copy is
  // returned even when it has grown.
  const kept = saved.length >= bytes.length && outsideBox === 0;
  const found = { ...counts, outsideBox, skippedPages, dropped, formsLightened };
  // Zeroes what was undone by returning the input. `skippedPages` stays, as it tells why little
  // was found.
  const nothing = {
    pathsJoined: 0,
    duplicates: 0,
    noOps: 0,
    outsideBox: 0,
    skippedPages,
    dropped: 0,
    formsLightened: 0,
  };
  const result = kept ? bytes : saved;
  return {
    bytes: result,
    report: {
      bytesBefore: bytes.length,
      bytesAfter: result.length,
      pages: pages.length,
      ...(kept ? nothing : found),
      kept,
      ...(unread > 0 && { unread }),
    },
  };
}

/*
 * Loads a document once and reads from it all that the panels and dialogs show, so that opening a
 * file doesn't parse it again for each of them. The readers work on the same loaded document, and
 * the labels build on the pages and label ranges read just before. A separate test tells whether a
 * loaded document bears traces of a signature.
 */
import { dictEntry, entryOf } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { loadPdf } from "../../frame/loadAndSavePdf";
import { hasSignatureObjects } from "../../frame/signatures";
import type { OutlineItem } from "../../navigation/outlines/outlineItem";
import { readOutlineFrom } from "../../navigation/outlines/readOutline";
import { type LabelRange, pageLabels } from "../../sequence/labelTexts";
import { type PageInfo, pageInfoOf } from "../../sequence/pageGeometry";
import { readLabelRanges } from "../../sequence/pageLabels";
import { type AttachmentList, listAttachmentsIn } from "../attachments/listAttachments";
import { listPortfolio, type PortfolioEntry } from "../portfolio";

/** What the panels and dialogs show of a document. */
export interface DocumentFacts {
  readonly pages: readonly PageInfo[];
  /**
   * Just the places where the numbering changes; the text for each page is worked out in the
   * labels.
   */
  readonly labelRanges: readonly LabelRange[];
  /** One for each page. */
  readonly labels: readonly string[];
  readonly outline: readonly OutlineItem[];
  readonly attachments: AttachmentList;
  /** Null when the document is no portfolio. */
  readonly portfolio: readonly PortfolioEntry[] | null;
}

/**
 * A failure to load rejects the promise, so there are no partial facts.
 */
export async function readDocumentFacts(bytes: Uint8Array): Promise<DocumentFacts> {
  const document = await loadPdf(bytes);
  const pages = pageInfoOf(document);
  const labelRanges = readLabelRanges(document);
  return {
    pages,
    labelRanges,
    labels: pageLabels(pages.length, labelRanges),
    outline: readOutlineFrom(document).items,
    attachments: listAttachmentsIn(document),
    portfolio: listPortfolio(document),
  };
}

/** Whether a document is or was signed. */
export function hasSignature(document: PDFDocument): boolean {
  const form = dictEntry(document.catalog, "AcroForm");
  // The entry's presence counts, not its value, so a form whose signature objects are gone is
  // still taken as signed. Without it, the document is searched for such objects.
  return (form !== null && entryOf(form, "SigFlags") !== undefined) || hasSignatureObjects(document);
}

/*
 * Redacts a single page by way of `redactPages`: the map it hands over has one entry, so the first
 * of the counts belongs to that page.
 */
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import type { RedactionArea, RedactionCounts, RedactionOptions } from "./page-redaction/redactionRecords";
import { redactPages } from "./page-redaction/redactPages";

export async function redactPage(
  document: PDFDocument,
  page: PageIndex,
  areas: readonly RedactionArea[],
  options?: RedactionOptions,
): Promise<RedactionCounts> {
  const [counts] = await redactPages(document, new Map([[page, areas]]), options);
  return counts;
}

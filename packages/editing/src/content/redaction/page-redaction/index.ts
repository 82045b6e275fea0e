import { notBuilt } from "@quorvel/core/notBuilt";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import type { RedactionArea, RedactionCounts, RedactionOptions } from "./redactionRecords";

export { glyphUnderAreas } from "./glyphsUnderAreas";
export type { RedactionArea, RedactionCounts, RedactionOptions } from "./redactionRecords";

/** Takes what lies under the areas out of a page, then paints the areas. The caller saves the document. */
export const redactPage: (
  document: PDFDocument,
  page: PageIndex,
  areas: readonly RedactionArea[],
  options?: RedactionOptions,
) => Promise<RedactionCounts> = notBuilt;

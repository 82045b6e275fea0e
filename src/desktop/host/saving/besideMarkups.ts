import { loadPdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { readOutlineFrom } from "@quorvel/editing/pages/navigation/outlines/readOutline";
import { pageInfoOf } from "@quorvel/editing/pages/sequence/pageGeometry";
import { readLabelRanges } from "@quorvel/editing/pages/sequence/pageLabels";
import { PDFArray, type PDFDocument, PDFStream } from "@quorvel/pdf/library/pdfLibrary";

/** What people change in a drawing's file besides its markups, as it can be compared. */
const PARTS: Readonly<Record<string, (document: PDFDocument) => unknown>> = {
  pages: (document) => [pageInfoOf(document), document.getPages().map(({ node }) => contentSizes(node.Contents()))],
  bookmarks: (document) => readOutlineFrom(document).items,
  "page labels": readLabelRanges,
};

/** In which of them two versions of a file differ. */
export async function differencesBesideMarkups(one: Uint8Array, other: Uint8Array): Promise<readonly string[]> {
  const [first, second] = [await loadPdf(one), await loadPdf(other)];
  return Object.entries(PARTS).flatMap(([part, read]) => (textOf(read(first)) === textOf(read(second)) ? [] : part));
}

/** Every reading and every save numbers bookmarks anew. */
function textOf(part: unknown): string {
  return JSON.stringify(part, (key, value) => (key === "id" || key === "source" ? undefined : value));
}

function contentSizes(contents: unknown): readonly number[] {
  if (contents instanceof PDFStream) return [contents.getContentsSize()];
  if (!(contents instanceof PDFArray)) return [];
  return contents.asArray().flatMap((_, index) => contentSizes(contents.lookup(index)));
}

import { sameBytes } from "@quorvel/core/bytes";
import { joinedContent, pageContentStreams } from "@quorvel/editing/pages/content/streams/storedStreams";
import { loadPdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { readOutlineFrom } from "@quorvel/editing/pages/navigation/outlines/readOutline";
import { pageInfoOf } from "@quorvel/editing/pages/sequence/pageGeometry";
import { readLabelRanges } from "@quorvel/editing/pages/sequence/pageLabels";
import type { PDFDocument, PDFStream } from "@quorvel/pdf/library/pdfLibrary";

const MOST_CONTENT = 64 * 1024 ** 2;

type Comparison = (one: PDFDocument, other: PDFDocument) => boolean;

/** What people change in a drawing's file besides its markups, and whether it is the same in two versions. */
const PARTS: Readonly<Record<string, Comparison>> = {
  pages: (one, other) => sameOf(pageInfoOf)(one, other) && showTheSame(one, other),
  bookmarks: sameOf((document) => readOutlineFrom(document).items),
  "page labels": sameOf(readLabelRanges),
};

/** In which of them two versions of a file differ. */
export async function differencesBesideMarkups(one: Uint8Array, other: Uint8Array): Promise<readonly string[]> {
  const [first, second] = [await loadPdf(one), await loadPdf(other)];
  return Object.entries(PARTS).flatMap(([part, isSame]) => (isSame(first, second) ? [] : part));
}

function sameOf(read: (document: PDFDocument) => unknown): Comparison {
  return (one, other) => textOf(read(one)) === textOf(read(other));
}

/** Every reading and every save numbers bookmarks anew. */
function textOf(part: unknown): string {
  return JSON.stringify(part, (key, value) => (key === "id" || key === "source" ? undefined : value));
}

/** For as many pages in both. */
function showTheSame(one: PDFDocument, other: PDFDocument): boolean {
  const contentOf = (document: PDFDocument) =>
    document.getPages().map(({ node }) => pageContentStreams(document, node.Contents()));
  const others = contentOf(other);
  return contentOf(one).every((streams, page) => isSameContent(streams, others[page]!));
}

/** Other programs store anew what they haven't changed. */
function isSameContent(one: readonly PDFStream[], other: readonly PDFStream[]): boolean {
  const isStoredAlike =
    one.length === other.length &&
    one.every((stream, index) => sameBytes(stream.getContents(), other[index]!.getContents()));
  if (isStoredAlike) return true;
  const content = joinedContent(one, MOST_CONTENT);
  return content !== null && content === joinedContent(other, MOST_CONTENT);
}

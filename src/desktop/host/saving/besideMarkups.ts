import { SCALES } from "@app/adapter/markups/exchange/drawingElements";
import { parseViewport } from "@quorvel/annotations/model/quantities/viewports";
import { readPageScales } from "@quorvel/annotations/pdf/page-measures/pageScales";
import {
  dictEntry,
  dictsEntry,
  entryOf,
  nameEntry,
  numbersEntry,
} from "@quorvel/annotations/pdf/page-measures/readEntries";
import { readMeasureElements } from "@quorvel/annotations/pdf/page-measures/rectilinear";
import { sameBytes } from "@quorvel/core/bytes";
import { textOf } from "@quorvel/core/guardedXml";
import { parseJson } from "@quorvel/core/parseJson";
import { joinedContent, pageContentStreams } from "@quorvel/editing/pages/content/streams/storedStreams";
import { addressEntry } from "@quorvel/editing/pages/frame/dictionaryEntries";
import { loadPdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { DestinationLookup, resolveDest } from "@quorvel/editing/pages/navigation/destinations/destination";
import { destinationPlace } from "@quorvel/editing/pages/navigation/destinations/remapLinks";
import { readOutlineFrom } from "@quorvel/editing/pages/navigation/outlines/readOutline";
import { pageInfoOf } from "@quorvel/editing/pages/sequence/pageGeometry";
import { readLabelRanges } from "@quorvel/editing/pages/sequence/pageLabels";
import { metresPerPoint } from "@quorvel/measure/scales/drawingScale";
import { worldMetresPerPoint } from "@quorvel/measure/scales/scale";
import type { PDFDocument, PDFStream } from "@quorvel/pdf/library/pdfLibrary";

const MOST_CONTENT = 64 * 1024 ** 2;

type Comparison = (one: PDFDocument, other: PDFDocument) => boolean;

/** What people change in a drawing's file besides its markups, and whether it is the same in two versions. */
const PARTS: Readonly<Record<string, Comparison>> = {
  pages: (one, other) => sameOf(pageInfoOf)(one, other) && showTheSame(one, other),
  bookmarks: sameOf((document) => readOutlineFrom(document).items),
  "page labels": sameOf(readLabelRanges),
  links: sameOf(linksOf),
  scales: sameOf(scalesOf),
};

/** In which of them two versions of a file differ. */
export async function differencesBesideMarkups(one: Uint8Array, other: Uint8Array): Promise<readonly string[]> {
  const [first, second] = [await loadPdf(one), await loadPdf(other)];
  return Object.entries(PARTS).flatMap(([part, isSame]) => (isSame(first, second) ? [] : part));
}

function sameOf(read: (document: PDFDocument) => unknown): Comparison {
  return (one, other) => comparable(read(one)) === comparable(read(other));
}

/** Every reading and every save numbers bookmarks anew. */
function comparable(part: unknown): string {
  return JSON.stringify(part, (key, value) => (key === "id" || key === "source" ? undefined : value));
}

/** Where the links of each page lie, and where they lead. The markups that people share don't include them. */
function linksOf(document: PDFDocument): unknown {
  const lookup = new DestinationLookup(document);
  return document.getPages().map(({ node }) => {
    const links = [...dictsEntry(node, "Annots")].filter((annotation) => nameEntry(annotation, "Subtype") === "Link");
    const written = links.map((link) => {
      const place = destinationPlace(link);
      const page = place && resolveDest(lookup, entryOf(place.holder, place.key))?.page;
      const action = dictEntry(link, "A");
      const goal = page ?? (action && addressEntry(action, "URI"));
      return JSON.stringify([numbersEntry(link, "Rect", 4)?.map(Math.round), goal]);
    });
    return written.sort();
  });
}

/** What a point stands for on each page, and on parts of them. The same scale can be written in many ways. */
function scalesOf(document: PDFDocument): unknown {
  const pageCount = document.getPageCount();
  const rounded = (metres: number) => metres.toPrecision(4);
  return readMeasureElements(document).map((element) => {
    const list = parseJson(textOf(element)) as unknown[];
    if (element.name === SCALES) {
      return readPageScales(list, pageCount).map(({ page, scale }) => [page, rounded(metresPerPoint(scale))]);
    }
    const parts = list.map((stored) => {
      const viewport = parseViewport(stored, pageCount);
      if (!viewport) return "";
      const { page, box, scale } = viewport;
      return JSON.stringify([page, Object.values(box).map(Math.round), rounded(worldMetresPerPoint(scale))]);
    });
    return parts.sort(); // the smallest one under a point counts, wherever it stands
  });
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

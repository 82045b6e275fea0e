import { dictEntry, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { rectArea, rectOverlapArea } from "@quorvel/core/geometry/rect";
import { cleanLinkAddress } from "@quorvel/editing/content/objects/text-runs/typedLinks";
import { boxEntry } from "@quorvel/editing/pages/content/pictures/appearancePlacement";
import { addressEntry, arrayEntry, literalString } from "@quorvel/editing/pages/frame/dictionaryEntries";
import { resolvedItems, resolvedNumbers } from "@quorvel/editing/pages/frame/resolvedValues";
import { PDFDict, type PDFDocument, PDFName, type PDFPageLeaf } from "@quorvel/pdf/library/pdfLibrary";

const ANNOTS = PDFName.of("Annots");

/** The web or mail address that an annotation leads to; null for other annotations, and for links that lead elsewhere. */
function addressOf(annotation: PDFDict): string | null {
  const action = nameEntry(annotation, "Subtype") === "Link" ? dictEntry(annotation, "A") : null;
  return action && nameEntry(action, "S") === "URI" ? cleanLinkAddress(addressEntry(action, "URI")) : null;
}

/** How many times larger than a text a link may be that is the text's own, not that of a title block or of another part. */
const LARGEST_LINK = 4;

function liesOver(rect: Rect, box: Rect): boolean {
  const isOwn = rectArea(rect) <= LARGEST_LINK * rectArea(box);
  return isOwn && rectOverlapArea(rect, box) > Math.min(rectArea(rect), rectArea(box)) / 2;
}

export interface UriLink {
  readonly rect: Rect;
  readonly address: string;
}

/** The links of a page to web and mail addresses. */
export function listUriLinks(document: PDFDocument, page: PDFPageLeaf): UriLink[] {
  return resolvedItems(document, page.get(ANNOTS)).flatMap((annotation) => {
    const address = annotation instanceof PDFDict ? addressOf(annotation) : null;
    const rect = address === null ? null : boxEntry(annotation as PDFDict, "Rect");
    return rect ? [{ rect, address: address! }] : [];
  });
}

/** The address that the text in a box leads to as a whole. Null where only some of its words do, or to several addresses. */
export function linkOver(links: readonly UriLink[], box: Rect): string | null {
  const own = links.filter(({ rect }) => liesOver(rect, box));
  const covered = own.reduce((sum, { rect }) => sum + rectOverlapArea(rect, box), 0);
  const isWhole = covered > rectArea(box) / 2 && own.every(({ address }) => address === own[0].address);
  return isWhole ? own[0].address : null;
}

/**
 * Removes the link of the text in a box, or puts another there in place of all that it has. Jumps within the drawings stay, and
 * so do the links of single words when the text has none as a whole.
 */
export function replaceLinks(document: PDFDocument, page: PDFPageLeaf, box: Rect, link: string | null): void {
  if (link === null && linkOver(listUriLinks(document, page), box) === null) return;
  const stored = arrayEntry(page, "Annots")?.asArray() ?? [];
  const kept = stored.filter((entry) => {
    const annotation = document.context.lookup(entry);
    if (!(annotation instanceof PDFDict) || addressOf(annotation) === null) return true;
    const rect = boxEntry(annotation, "Rect");
    return rect === null || !liesOver(rect, box);
  });
  const address = cleanLinkAddress(link);
  if (kept.length === stored.length && address === null) return;
  if (address !== null) kept.push(document.context.register(linkAnnotation(document, box, address)));
  page.set(ANNOTS, document.context.obj(kept));
}

/** Moves the links of single words with their text. */
export function moveWordLinks(document: PDFDocument, page: PDFPageLeaf, box: Rect, by: Point): void {
  for (const link of linksWithin(document, page, box)) {
    for (const key of [PDFName.of("Rect"), PDFName.of("QuadPoints")]) {
      const places = resolvedNumbers(document, link.get(key));
      const moved = places.map((place, index) => place + (index % 2 === 0 ? by.x : by.y));
      if (moved.length > 0) link.set(key, document.context.obj(moved));
    }
  }
}

/** For a text that is gone. */
export function removeWordLinks(document: PDFDocument, page: PDFPageLeaf, box: Rect): void {
  const links = new Set<unknown>(linksWithin(document, page, box));
  if (links.size === 0) return;
  const left = arrayEntry(page, "Annots")!
    .asArray()
    .filter((entry) => !links.has(document.context.lookup(entry)));
  page.set(ANNOTS, document.context.obj(left));
}

function linksWithin(document: PDFDocument, page: PDFPageLeaf, box: Rect): PDFDict[] {
  return resolvedItems(document, page.get(ANNOTS)).flatMap((annotation) => {
    const rect = annotation instanceof PDFDict && addressOf(annotation) !== null ? boxEntry(annotation, "Rect") : null;
    return rect && rectOverlapArea(rect, box) > rectArea(rect) / 2 ? [annotation as PDFDict] : [];
  });
}

function linkAnnotation({ context }: PDFDocument, { x1, y1, x2, y2 }: Rect, address: string): PDFDict {
  return context.obj({
    Type: "Annot",
    Subtype: "Link",
    Rect: [x1, y1, x2, y2],
    Border: [0, 0, 0],
    A: { S: "URI", URI: literalString(address) },
  });
}

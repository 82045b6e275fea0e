import { dictEntry, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectArea, rectIntersection } from "@quorvel/core/geometry/rect";
import { cleanLinkAddress } from "@quorvel/editing/content/objects/text-runs/typedLinks";
import { resolvedItems } from "@quorvel/editing/content/stream/streamData";
import { boxEntry } from "@quorvel/editing/pages/content/pictures/appearancePlacement";
import { addressEntry, arrayEntry, literalString } from "@quorvel/editing/pages/frame/dictionaryEntries";
import { PDFDict, type PDFDocument, PDFName, type PDFPageLeaf } from "@quorvel/pdf/library/pdfLibrary";

const ANNOTS = PDFName.of("Annots");

/** The web or mail address that an annotation leads to; null for other annotations, and for links that lead elsewhere. */
function addressOf(annotation: PDFDict): string | null {
  const action = nameEntry(annotation, "Subtype") === "Link" ? dictEntry(annotation, "A") : null;
  return action && nameEntry(action, "S") === "URI" ? cleanLinkAddress(addressEntry(action, "URI")) : null;
}

function liesOver(rect: Rect, box: Rect): boolean {
  const common = rectIntersection(rect, box);
  return common !== null && rectArea(common) > Math.min(rectArea(rect), rectArea(box)) / 2;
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

/** The address of the text in a box. */
export function linkOver(links: readonly UriLink[], box: Rect): string | null {
  return links.find(({ rect }) => liesOver(rect, box))?.address ?? null;
}

/** Removes the links to addresses from a box and puts one there, if there is one. Jumps within the drawings stay. */
export function replaceLinks(document: PDFDocument, page: PDFPageLeaf, box: Rect, link: string | null): void {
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

function linkAnnotation({ context }: PDFDocument, { x1, y1, x2, y2 }: Rect, address: string): PDFDict {
  return context.obj({
    Type: "Annot",
    Subtype: "Link",
    Rect: [x1, y1, x2, y2],
    Border: [0, 0, 0],
    A: { S: "URI", URI: literalString(address) },
  });
}

import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { pointInQuad } from "@quorvel/core/geometry/quad";
import { rectArea, rectContainsPoint } from "@quorvel/core/geometry/rect";
import type { LinkRecord, LinkTarget, PagePlace } from "@quorvel/core/links/linkRecord";

const QUAD_TOLERANCE = 1e-6;
/** In page units: a link that is written and read again moves by less. */
const SAME_PLACE = 0.6;

/** The smallest link at a point of the page; with a slop, in page units, also one that lies so near. */
export function linkAt(links: readonly LinkRecord[], page: number, point: Point, slop = 0): LinkRecord | null {
  let best: LinkRecord | null = null;
  for (const link of links) {
    if (link.page !== page || !rectContainsPoint(link.rect, point, slop)) continue;
    if (slop === 0 && link.quads && !link.quads.some((quad) => pointInQuad(quad, point, QUAD_TOLERANCE))) continue;
    if (!best || rectArea(link.rect) < rectArea(best.rect)) best = link;
  }
  return best;
}

const ACTION_NAMES: ReadonlyMap<string, string> = new Map([
  ["NextPage", "Next page"],
  ["PrevPage", "Previous page"],
  ["FirstPage", "First page"],
  ["LastPage", "Last page"],
]);

/** Where a link leads, in words. */
export function linkTargetLabel(
  target: LinkTarget,
  pageLabel: (page: number) => string = (page) => String(page + 1),
): string {
  switch (target.kind) {
    case "uri":
      return target.uri.replace(/^mailto:/i, "");
    case "page":
      return `Page ${pageLabel(target.page)}`;
    case "named":
      return ACTION_NAMES.get(target.name) ?? target.name;
    case "remote":
      return `${target.file}, page ${target.page + 1}`;
  }
}

/** The page that a named action goes to; null for an action of another kind. */
export function namedPageTarget(name: string, page: number, pageCount: number): number | null {
  switch (name) {
    case "NextPage":
      return Math.min(page + 1, pageCount - 1);
    case "PrevPage":
      return Math.max(page - 1, 0);
    case "FirstPage":
      return 0;
    case "LastPage":
      return pageCount - 1;
    default:
      return null;
  }
}

/** The file's own links without those that a link markup stands for. */
export function dropRepeatedPdfLinks(
  pdfLinks: readonly LinkRecord[],
  markupLinks: readonly LinkRecord[],
): LinkRecord[] {
  return pdfLinks.filter((link) => !markupLinks.some((markup) => isSameLink(link, markup)));
}

function isSameLink(a: LinkRecord, b: LinkRecord): boolean {
  return a.page === b.page && isSameRect(a.rect, b.rect) && isSameTarget(a.target, b.target);
}

function isSameRect(a: Rect, b: Rect): boolean {
  return isNear(a.x1, b.x1) && isNear(a.y1, b.y1) && isNear(a.x2, b.x2) && isNear(a.y2, b.y2);
}

function isNear(a: number | null, b: number | null): boolean {
  return a === b || (a !== null && b !== null && Math.abs(a - b) < SAME_PLACE);
}

function isSameTarget(a: LinkTarget, b: LinkTarget): boolean {
  if (a.kind === "uri") return b.kind === "uri" && a.uri === b.uri;
  if (a.kind === "named") return b.kind === "named" && a.name === b.name;
  if (a.kind === "remote") return b.kind === "remote" && a.file === b.file && a.page === b.page;
  return b.kind === "page" && a.page === b.page && isSamePlace(a.at, b.at);
}

function isSamePlace(a: PagePlace | null, b: PagePlace | null): boolean {
  if (!a || !b) return a === b;
  // A zoom of 0 says as little as none.
  return isNear(a.x, b.x) && isNear(a.y, b.y) && (a.zoom || null) === (b.zoom || null);
}

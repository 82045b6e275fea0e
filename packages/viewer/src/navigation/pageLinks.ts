/*
 * Turns the link annotations of one PDF page into link records, each with a rectangle, optional
 * quads and a checked target. Values from the file are of unknown type and are tested before use,
 * and an annotation whose target can't be made out is left out instead of failing the page. A
 * target is sought as a web address, a file beside this one, a place in this document and a named
 * action, in that order, and the first of these that is present decides, even if it is then
 * refused.
 */
import type { Quad } from "@quorvel/core/geometry/geometry";
import { quadsFromQuadPoints } from "@quorvel/core/geometry/quad";
import { rectFromArray } from "@quorvel/core/geometry/rect";
import { checkLinkAddress, isRelativePdfPath } from "@quorvel/core/links/linkAddress";
import { type LinkRecord, type LinkTarget, MAX_REMOTE_PAGE } from "@quorvel/core/links/linkRecord";

/** What is read of the renderer's open document. */
export interface LinkDocument {
  readonly numPages: number;
  /** Counted from 1. */
  getPage(pageNumber: number): Promise<LinkPage>;
  getDestination(name: string): Promise<readonly unknown[] | null>;
  /** Counted from 0. */
  getPageIndex(reference: { readonly num: number; readonly gen: number }): Promise<number>;
}

interface LinkPage {
  getAnnotations(options?: { readonly intent?: string }): Promise<readonly object[]>;
}

/** A link annotation in the renderer's names. It comes from the file, so nothing is taken for granted. */
interface LinkAnnotation {
  readonly id?: unknown;
  readonly subtype?: unknown;
  readonly rect?: unknown;
  readonly quadPoints?: unknown;
  /** An address that the renderer holds for a complete one. */
  readonly url?: unknown;
  /** The address as it stands in the file; files that links lead to stand here too. */
  readonly unsafeUrl?: unknown;
  readonly dest?: unknown;
  readonly action?: unknown;
}

const MAX_PATH_LINK = 600;
const MAX_NAME_LINK = 400;
const MAX_FILE_NAME = 200;
const FILE_NAME = /^(?!\.)[^\p{Cc}<>:"/\\|?*]+\.pdf$/iu;
const SCHEME = /^[a-z][a-z\d+.-]*:/i;

/** The links of the file on a page, in their order. Rejects when the page can't be read. */
export async function readPageLinks(document: LinkDocument, page: number): Promise<LinkRecord[]> {
  // Pages count from 0 here but from 1 in `getPage`, so page 0 asks for 1. A page out of range
  // gives no links instead of a rejection.
  if (!(Number.isInteger(page) && page >= 0 && page < document.numPages)) return [];
  const annotations: readonly LinkAnnotation[] = await (await document.getPage(page + 1)).getAnnotations({
    intent: "display",
  });
  const found = annotations.filter(({ subtype, rect }) => subtype === "Link" && isNumberList(rect) && rect.length >= 4);
  // `Promise.all` keeps the order, so `targets[index]` belongs to `found[index]` whichever lookup
  // ends first.
  const targets = await Promise.all(found.map((annotation) => targetOf(document, annotation)));
  const links: LinkRecord[] = [];
  for (const [index, { id, rect, quadPoints }] of found.entries()) {
    const target = targets[index];
    if (!target) continue;
    const quads = quadsOf(quadPoints);
    // The substitute id counts the links kept so far: one without an id that is kept third on page
    // 0 becomes `pdf-link-0-2`.
    links.push({
      id: typeof id === "string" && id !== "" ? id : `pdf-link-${page}-${links.length}`,
      page,
      rect: rectFromArray(rect as number[]),
      ...(quads && { quads }),
      target,
      source: "pdf",
    });
  }
  return links;
}

function isNumberList(value: unknown): value is ArrayLike<number> {
  const isList = Array.isArray(value) || value instanceof Float32Array;
  // `every` skips the holes of a sparse array; `Array.from` turns them into undefined, which fails
  // the test.
  return isList && Array.from<unknown>(value).every((item) => Number.isFinite(item));
}

function quadsOf(points: unknown): Quad[] | null {
  // A quad takes 8 numbers, so 16 make two quads, while 12 give null and the record goes without
  // `quads`.
  return isNumberList(points) && points.length >= 8 && points.length % 8 === 0 ? quadsFromQuadPoints(points) : null;
}

async function targetOf(document: LinkDocument, annotation: LinkAnnotation): Promise<LinkTarget | null> {
  const { url, unsafeUrl, dest, action } = annotation;
  if (isText(url)) {
    const check = checkLinkAddress(url);
    return check.ok ? { kind: "uri", uri: check.uri } : null;
  }
  // A text with a scheme, and "C:" counts as one, is no file beside this drawing and gives no
  // link.
  if (isText(unsafeUrl)) return SCHEME.test(unsafeUrl) ? null : fileTarget(unsafeUrl);
  // Uncaught, one failed lookup would reject the `Promise.all` above and lose all links of the
  // page.
  if (dest) return pageTarget(document, dest).catch(() => null); // a destination that the file lacks
  return isText(action) ? { kind: "named", name: action } : null;
}

function isText(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}

/** Another drawing beside this one, with its place behind a "#" as a JSON array that begins with the page. */
function fileTarget(address: string): LinkTarget | null {
  const [file] = address.split("#", 1);
  // In "A-102.pdf#[2]" the file has 9 characters, so the place starts at 10. Without a "#" the
  // slice is empty and the page null.
  const page = pageOfPlace(address.slice(file.length + 1));
  if (page !== null && address.length <= MAX_PATH_LINK && isRelativePdfPath(file))
    return { kind: "remote", file, page };
  // An address with folders needs a readable page to get this far as a link; a bare file name does
  // without one and then leads to page 0.
  const isFileName = address.length <= MAX_NAME_LINK && file.length <= MAX_FILE_NAME && FILE_NAME.test(file);
  return isFileName ? { kind: "remote", file, page: page ?? 0 } : null;
}

function pageOfPlace(text: string): number | null {
  if (!text.startsWith("[")) return null;
  try {
    const [page] = JSON.parse(text) as unknown[];
    return isPageBelow(page, MAX_REMOTE_PAGE) ? page : null;
  } catch {
    return null;
  }
}

function isPageBelow(page: unknown, limit: number): page is number {
  return typeof page === "number" && Number.isInteger(page) && page >= 0 && page < limit;
}

async function pageTarget(document: LinkDocument, destination: unknown): Promise<LinkTarget | null> {
  const place = typeof destination === "string" ? await document.getDestination(destination) : destination;
  if (!Array.isArray(place)) return null;
  const [first, kind, ...numbers] = place as unknown[];
  // A number is taken as a page counted from 0; anything else is looked up as a reference to a
  // page object.
  const page = typeof first === "number" ? first : await document.getPageIndex(first as { num: number; gen: number });
  if (!isPageBelow(page, document.numPages)) return null;
  if ((kind as { name?: unknown } | null | undefined)?.name !== "XYZ") return { kind: "page", page, at: null };
  // Entries that are missing or no numbers become null, so [5, null, 0] gives x 5, y null and zoom
  // 0.
  const [x, y, zoom] = [0, 1, 2].map((index) => finiteOrNull(numbers[index]));
  return { kind: "page", page, at: { x, y, zoom } };
}

function finiteOrNull(value: unknown): number | null {
  return typeof value === "number" && Number.isFinite(value) ? value : null;
}

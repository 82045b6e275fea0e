import type { DestinationKind } from "@quorvel/annotations/pdf/links/gotoAction";
import { entryOf, finiteNumber } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Matrix } from "@quorvel/core/geometry/geometry";
import { matrixScale, transformPoint } from "@quorvel/core/geometry/matrix";
import { rectFromCoords, transformRect } from "@quorvel/core/geometry/rect";
import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFHexString,
  PDFName,
  PDFNull,
  PDFNumber,
  type PDFObject,
  type PDFRef,
  PDFString,
} from "@quorvel/pdf/library/pdfLibrary";
import { nameOrText } from "../../frame/dictionaryEntries";
import { DestinationNames } from "./destinationNames";

/** A page, counted from 0, and how it is to be shown. */
export interface Destination {
  readonly page: number;
  readonly left: number | null;
  readonly top: number | null;
  readonly zoom: number | null;
  readonly fit: DestinationKind;
  /** The other corner of a rectangle that is to fill the window, with `FitR` alone. */
  readonly right?: number | null;
  readonly bottom?: number | null;
}

/** Where the numbers of each view stand in a destination's list, which begins with the page and the view. */
const VIEWS: Readonly<Record<DestinationKind, Partial<Record<keyof Omit<Destination, "page" | "fit">, number>>>> = {
  XYZ: { left: 2, top: 3, zoom: 4 },
  Fit: {},
  FitH: { top: 2 },
  FitV: { left: 2 },
  FitR: { left: 2, bottom: 3, right: 4, top: 5 },
  FitB: {},
  FitBH: { top: 2 },
  FitBV: { left: 2 },
};

const MAX_NAME_STEPS = 4;
const MAX_VIEW_ELEMENTS = 7;

/** What destinations of a document refer to. Its pages and names are gone through once for all of them. */
export class DestinationLookup {
  readonly pageCount: number;
  readonly #pages: ReadonlyMap<unknown, number>;
  #names: DestinationNames | undefined;

  constructor(private readonly document: PDFDocument) {
    const pages = document.getPages();
    this.pageCount = pages.length;
    this.#pages = new Map(pages.map(({ ref }, index) => [ref, index]));
  }

  pageOf(ref: PDFObject | undefined): number | null {
    return this.#pages.get(ref) ?? null;
  }

  get names(): DestinationNames {
    this.#names ??= new DestinationNames(this.document);
    return this.#names;
  }
}

/** Where a value leads: a destination's list, a dictionary with one, or a name. */
export function resolveDest(lookup: DestinationLookup, value: PDFObject | undefined, depth = 0): Destination | null {
  if (depth > MAX_NAME_STEPS) return null;
  const name = destinationName(value);
  if (name) return resolveDest(lookup, lookup.names.lookup(name.name, name.asName), depth + 1);
  if (value instanceof PDFDict) return resolveDest(lookup, entryOf(value, "D"), depth + 1);
  if (!(value instanceof PDFArray) || value.size() === 0) return null;
  const page = lookup.pageOf(value.get(0)) ?? numberIn(value, 0) ?? -1;
  if (!Number.isInteger(page) || page < 0 || page >= lookup.pageCount) return null;
  const view = value.size() > 1 ? (nameOrText(value.lookup(1)) ?? "") : "";
  const fit = Object.hasOwn(VIEWS, view) ? (view as DestinationKind) : "Fit";
  const { left, top, zoom, right, bottom } = VIEWS[fit];
  const place = { left: numberIn(value, left), top: numberIn(value, top) };
  const corner = fit === "FitR" && { right: numberIn(value, right), bottom: numberIn(value, bottom) };
  return { page, ...place, zoom: numberIn(value, zoom) || null, fit, ...corner };
}

function numberIn(list: PDFArray, index: number | undefined): number | null {
  return finiteNumber(index !== undefined && index < list.size() ? list.lookup(index) : undefined);
}

/** The name that a destination is given by, and whether as a name or as a string. */
export function destinationName(
  value: PDFObject | undefined,
): { readonly name: string; readonly asName: boolean } | null {
  const asName = value instanceof PDFName;
  if (!(asName || value instanceof PDFString || value instanceof PDFHexString)) return null;
  return { name: nameOrText(value) ?? "", asName };
}

/** A destination as it stands in a file; null when the document has no such page. */
export function destinationList(document: PDFDocument, destination: Destination): PDFArray | null {
  const page = document.getPages()[destination.page]?.ref;
  if (!page) return null;
  const isWhole = [destination.right, destination.bottom].every((side) => typeof side === "number");
  // Of a rectangle that isn't known whole, the corner is shown.
  const fit = destination.fit === "FitR" && !isWhole ? "XYZ" : destination.fit;
  const keys = Object.entries(VIEWS[fit]).sort(([, a], [, b]) => a - b) as [keyof (typeof VIEWS)["XYZ"], number][];
  return document.context.obj([page, fit, ...keys.map(([key]) => destination[key] ?? null)]);
}

/** Has a destination's list show the same on a sheet that stores its places in another way. */
export function carryView(list: PDFArray, way: Matrix): void {
  const view = nameOrText(list.lookup(1)) ?? "";
  const { left, top, right, bottom, zoom } = Object.hasOwn(VIEWS, view) ? VIEWS[view as DestinationKind] : VIEWS.Fit;
  const put = (index: number | undefined, value: number | null) => {
    if (index !== undefined && index < list.size()) list.set(index, value === null ? PDFNull : PDFNumber.of(value));
  };
  const [x, y, x2, y2] = [left, top, right, bottom].map((index) => numberIn(list, index));
  if (x2 != null && y2 != null && x != null && y != null) {
    const box = transformRect(way, rectFromCoords(x, y2, x2, y));
    put(left, box.x1);
    put(bottom, box.y1);
    put(right, box.x2);
    put(top, box.y2);
    return;
  }
  const isUpright = way[1] === 0 && way[2] === 0;
  const place = isUpright || (x != null && y != null) ? transformPoint(way, { x: x ?? 0, y: y ?? 0 }) : null;
  put(left, x != null && place ? place.x : null);
  put(top, y != null && place ? place.y : null);
  const factor = numberIn(list, zoom);
  if (factor) put(zoom, factor / matrixScale(way));
}

export function isView(value: PDFObject | undefined): value is PDFName {
  return value instanceof PDFName && Object.hasOwn(VIEWS, value.decodeText());
}

/** What follows the page in a destination's list, as far as it can stand in another file. */
export function storedView(list: PDFArray): PDFObject[] {
  const count = Math.min(list.size() - 1, MAX_VIEW_ELEMENTS);
  return Array.from({ length: Math.max(count, 0) }, (_, index) => {
    const element = list.lookup(index + 1);
    return element instanceof PDFNumber || element instanceof PDFName ? element : PDFNull;
  });
}

export function listWithView(document: PDFDocument, page: PDFRef, view: readonly PDFObject[]): PDFArray {
  return document.context.obj([page, ...(view.length > 0 ? view : [PDFName.of("Fit")])]);
}

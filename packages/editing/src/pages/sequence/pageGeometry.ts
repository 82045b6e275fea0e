/** The boxes of pages and their rotation: reading, cropping and turning them. Pages are counted from 0. */

import type { PageRotation, Rect, Size } from "@quorvel/core/geometry/geometry";
import { addRotations, rotatedSize, writtenRotation } from "@quorvel/core/geometry/page";
import {
  rectFromArray,
  rectFromCoords,
  rectHeight,
  rectOverlap,
  rectsEqual,
  rectWidth,
} from "@quorvel/core/geometry/rect";
import {
  PDFArray,
  type PDFDict,
  type PDFDocument,
  PDFName,
  PDFNumber,
  type PDFPage,
} from "@quorvel/pdf/library/pdfLibrary";
import { inheritedEntry } from "../frame/dictionaryEntries";
import { loadPdf, savePdf } from "../frame/loadAndSavePdf";
import { MIN_PAGE_SIDE } from "../frame/pageSizes";
import { PagesError } from "../frame/pagesError";

/** Boxes are in the page's own space, before it is turned. */
export interface PageInfo extends Size {
  readonly index: number;
  readonly mediaBox: Rect;
  /** What is shown of the page; it never reaches out of the media box. */
  readonly cropBox: Rect;
  readonly cropped: boolean;
  readonly rotation: PageRotation;
  readonly userUnit: number;
}

/** In points. Which side is the top depends on whether they are told of the page as seen or of its own space. */
export interface PageMargins {
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
  readonly left: number;
}

export type CropSpec =
  | { readonly kind: "reset" }
  /** As seen, from the edges of what is shown now; negative ones count as 0. */
  | { readonly kind: "margins"; readonly margins: PageMargins }
  | { readonly kind: "box"; readonly box: Rect }
  /** By page; those without a box stay as they are. */
  | { readonly kind: "boxes"; readonly boxes: ReadonlyMap<number, Rect> };

/** What readers take for a page without a size of its own. */
const DEFAULT_BOX = rectFromCoords(0, 0, 612, 792);

/** The least difference between two boxes that counts, in points. */
const LEAST_DIFFERENCE = 0.01;

const CROP_BOX = PDFName.of("CropBox");

export async function readPageInfo(bytes: Uint8Array): Promise<PageInfo[]> {
  return pageInfoOf(await loadPdf(bytes));
}

export function pageInfoOf(document: PDFDocument): PageInfo[] {
  return document.getPages().map(({ node }, index) => pageInfoAt(node, index));
}

export function pageInfoAt(page: PDFDict, index: number): PageInfo {
  const mediaBox = boxOf(page, "MediaBox") ?? DEFAULT_BOX;
  const stored = boxOf(page, "CropBox");
  const cropBox = (stored && rectOverlap(stored, mediaBox)) ?? mediaBox;
  const rotation = rotationOf(page);
  const size = rotatedSize({ width: rectWidth(cropBox), height: rectHeight(cropBox) }, rotation);
  const cropped = !rectsEqual(cropBox, mediaBox, LEAST_DIFFERENCE);
  const unit = page.lookup(PDFName.of("UserUnit"));
  const userUnit = unit instanceof PDFNumber && unit.asNumber() > 0 ? unit.asNumber() : 1;
  return { index, mediaBox, cropBox, cropped, rotation, userUnit, ...size };
}

/** A box without an area is no box. */
function boxOf(page: PDFDict, key: string): Rect | null {
  const list = inheritedEntry(page, key);
  if (!(list instanceof PDFArray)) return null;
  const numbers = [0, 1, 2, 3].map((index) => list.lookup(index)).filter((value) => value instanceof PDFNumber);
  if (numbers.length < 4) return null;
  const box = rectFromArray(numbers.map((number) => number.asNumber()));
  return rectWidth(box) > 0 && rectHeight(box) > 0 ? box : null;
}

export function rotationOf(page: PDFDict): PageRotation {
  const rotation = inheritedEntry(page, "Rotate");
  return writtenRotation(rotation instanceof PDFNumber ? rotation.asNumber() : 0);
}

/** Crops the chosen pages. Nothing is written unless every one of them keeps a usable part. */
export async function cropFilePages(bytes: Uint8Array, pages: readonly number[], spec: CropSpec): Promise<Uint8Array> {
  const document = await loadPdf(bytes);
  cropPagesOf(document, pages, spec);
  return savePdf(document);
}

/** As `cropFilePages`, for a document that is read already; of no use any more when it fails. */
export function cropPagesOf(document: PDFDocument, pages: readonly number[], spec: CropSpec): void {
  for (const [index, { node }] of chosenPages(document, pages)) {
    if (spec.kind === "reset") resetCrop(node);
    else if (spec.kind !== "boxes" || spec.boxes.has(index)) crop(node, index, spec);
  }
}

/** Turns the chosen pages clockwise, by the nearest number of quarter turns. */
export async function rotateFilePages(bytes: Uint8Array, pages: readonly number[], by: number): Promise<Uint8Array> {
  const document = await loadPdf(bytes);
  const turn = Math.round(by / 90) * 90;
  for (const [, { node }] of chosenPages(document, pages)) {
    node.set(PDFName.of("Rotate"), PDFNumber.of(addRotations(rotationOf(node), turn)));
  }
  return savePdf(document);
}

function chosenPages(document: PDFDocument, pages: readonly number[]): [number, PDFPage][] {
  const all = document.getPages();
  return Array.from(new Set(pages), (index) => {
    if (all[index]) return [index, all[index]];
    throw new PagesError("range", `Page ${index + 1} is not in this document.`);
  });
}

function resetCrop(page: PDFDict): void {
  page.delete(CROP_BOX);
  // A crop box that the page has from the page tree would show again.
  if (boxOf(page, "CropBox")) setCrop(page, pageInfoAt(page, 0).mediaBox);
}

function crop(page: PDFDict, index: number, spec: Exclude<CropSpec, { kind: "reset" }>): void {
  const info = pageInfoAt(page, index);
  const box = spec.kind === "margins" ? withinMargins(info, spec.margins) : boxFor(info, spec);
  if (!box || !(rectWidth(box) >= MIN_PAGE_SIDE && rectHeight(box) >= MIN_PAGE_SIDE)) {
    throw new PagesError("size", `The crop leaves nothing of page ${index + 1}.`);
  }
  setCrop(page, box);
}

function boxFor({ index, mediaBox }: PageInfo, spec: Extract<CropSpec, { kind: "box" | "boxes" }>): Rect | null {
  const box = spec.kind === "box" ? spec.box : spec.boxes.get(index);
  return box ? rectOverlap(rectFromCoords(box.x1, box.y1, box.x2, box.y2), mediaBox) : null;
}

/** Not normalised: margins that meet leave a box of negative size. */
function withinMargins({ cropBox, rotation, userUnit }: PageInfo, margins: PageMargins): Rect {
  const { top, right, bottom, left } = viewMarginsToUser(margins, rotation);
  return {
    x1: cropBox.x1 + Math.max(left, 0) / userUnit,
    y1: cropBox.y1 + Math.max(bottom, 0) / userUnit,
    x2: cropBox.x2 - Math.max(right, 0) / userUnit,
    y2: cropBox.y2 - Math.max(top, 0) / userUnit,
  };
}

function setCrop(page: PDFDict, { x1, y1, x2, y2 }: Rect): void {
  page.set(CROP_BOX, page.context.obj([x1, y1, x2, y2]));
}

/** From the page as seen to its own space. */
export function viewMarginsToUser(margins: PageMargins, rotation: PageRotation): PageMargins {
  let turned = margins;
  for (let angle = 0; angle < rotation; angle += 90) {
    const { top, right, bottom, left } = turned;
    turned = { top: right, right: bottom, bottom: left, left: top };
  }
  return turned;
}

/** The box of a part of `box`, told in fractions of the page as seen, each from its top left corner. */
export function viewFractionToUser(fractions: PageMargins, box: Rect, rotation: PageRotation): Rect {
  const shares = { ...fractions, right: 1 - fractions.right, bottom: 1 - fractions.bottom };
  const { top, right, bottom, left } = viewMarginsToUser(shares, rotation);
  return {
    x1: box.x1 + left * rectWidth(box),
    y1: box.y1 + bottom * rectHeight(box),
    x2: box.x2 - right * rectWidth(box),
    y2: box.y2 - top * rectHeight(box),
  };
}

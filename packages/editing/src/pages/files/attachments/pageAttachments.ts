/** Files that are pinned to a place on a page. */

import { entryOf, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Point, Size } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { roundTo } from "@quorvel/core/geometry/numbers";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import {
  clampPointToRect,
  inflateRect,
  keepRectInside,
  rectCentre,
  rectFromArray,
  rectFromTwoPoints,
  rectHeight,
  rectWidth,
  transformRect,
} from "@quorvel/core/geometry/rect";
import { PDFDict, type PDFDocument, PDFName, PDFRef, textString } from "@quorvel/pdf/library/pdfLibrary";
import { collectGarbage, severReferences } from "../../frame/collectGarbage";
import { arrayEntry } from "../../frame/dictionaryEntries";
import { loadPdf, savePdf } from "../../frame/loadAndSavePdf";
import { PagesError } from "../../frame/pagesError";
import { pageInfoOf } from "../../sequence/pageGeometry";
import { cleanAttachmentName } from "./attachmentNames";
import { embeddedStream, embedFile, type FileToAttach, fileBytes } from "./fileSpecifications";

/**
 * The byte limits are 25 and 50 times 1,048,576. The sentences in `checkFiles` spell out the same
 * figures, so both must change together.
 */
export const PAGE_ATTACH_LIMITS = {
  files: 10,
  eachBytes: 26_214_400,
  totalBytes: 52_428_800,
  nameChars: 120,
} as const;

/** The side of a paperclip's square, in points. */
const PAGE_ATTACH_SIZE = { min: 10, max: 120 } as const;

const ICON_SIZE = 20;
/** How far apart the paperclips of several files stand. */
const STEP = 22;
const SHOWN_NAME_CHARACTERS = 60;

const [PRINT, NO_ZOOM, NO_ROTATE] = [4, 8, 16];
const BLUE = [0.114, 0.435, 0.863];
/** A white square with a blue border, and a paperclip in it. */
const ICON = `q 1 g ${BLUE.join(" ")} RG 1 w 0.5 0.5 19 19 re B Q
q ${BLUE.join(" ")} RG 1.4 w 1 J 1 j
7 6 m 7 14 l 7 16.5 13 16.5 13 14 c 13 5.5 l 13 3 8.5 3 8.5 5.5 c 8.5 12.5 l S Q`;

function checkFiles(files: readonly FileToAttach[]): void {
  if (files.length === 0) throw new PagesError("range", "Choose at least one file to attach.");
  if (files.length > PAGE_ATTACH_LIMITS.files) {
    throw new PagesError("size", "At most 10 files can be pinned at once.");
  }
  const large = files.find(({ data }) => data.length > PAGE_ATTACH_LIMITS.eachBytes);
  if (large) {
    const name = cleanAttachmentName(large.name, SHOWN_NAME_CHARACTERS);
    throw new PagesError("size", `${name} is too large: over 25 MB.`);
  }
  // The sum needs a check of its own, as three files of 20 MB each pass the limit for one file but
  // come to 60 MB.
  if (files.reduce((total, { data }) => total + data.length, 0) > PAGE_ATTACH_LIMITS.totalBytes) {
    throw new PagesError("size", "The files are too large together: over 50 MB.");
  }
}

/** Pins files to a page, side by side for the reader from a point in the page's own space. */
export async function addPageAttachments(
  bytes: Uint8Array,
  pageIndex: number,
  point: Point,
  files: readonly FileToAttach[],
): Promise<{ readonly bytes: Uint8Array; readonly count: number }> {
  // Files and point are checked before the PDF is loaded, so a refused call costs no parsing.
  checkFiles(files);
  if (!Number.isFinite(point.x) || !Number.isFinite(point.y)) {
    throw new PagesError("range", "The place on the page is not a number.");
  }
  const document = await loadPdf(bytes);
  const page = document.getPages()[pageIndex]?.node;
  if (!page) throw new PagesError("range", `The PDF has no page ${pageIndex + 1}.`);
  const { context } = document;
  const names = files.map(({ name }) => cleanAttachmentName(name, PAGE_ATTACH_LIMITS.nameChars));
  // With several files each name is cut to 60 characters in the shared text, while a single one
  // keeps up to 120. Spreading the string splits it by code points, so no surrogate pair is torn
  // apart.
  const shown = names.map((name) => (names.length > 1 ? [...name].slice(0, SHOWN_NAME_CHARACTERS).join("") : name));
  const sheet = readerSpace(pageInfoOf(document)[pageIndex]);
  const icon = { Type: "XObject", Subtype: "Form", BBox: [0, 0, ICON_SIZE, ICON_SIZE], Resources: {} };
  // Only the turning part of the matrix is used, so that the icon stands upright on a turned page.
  // Its offset can be left out, because viewers fit the transformed box into the annotation's
  // Rect, which also scales the icon when the Rect is resized.
  const [a, b, c, d] = sheet.toPage;
  const upright = sheet.turn === 0 ? icon : { ...icon, Matrix: [a, b, c, d, 0, 0] };
  const appearance = context.register(context.flateStream(ICON, upright));
  // Readers would turn it about a corner, and so away from its place.
  const flags = PRINT + NO_ZOOM + (sheet.turn === 0 ? NO_ROTATE : 0);
  const first = firstPlace(sheet, transformPoint(sheet.fromPage, point), files.length);
  const pins = files.map((file, index) => {
    // Steps are taken on the sheet as the reader sees it, not in page space, so the row runs from
    // left to right on turned pages too.
    const place = { x: first.x + STEP * index, y: first.y };
    // A rectangle without extent, grown by 10 on each side, gives the 20 by 20 square, which is
    // then carried back into page space.
    const { x1, y1, x2, y2 } = transformRect(sheet.toPage, inflateRect(rectFromTwoPoints(place, place), ICON_SIZE / 2));
    return context.register(
      context.obj({
        Type: "Annot",
        Subtype: "FileAttachment",
        Rect: [x1, y1, x2, y2].map((side) => roundTo(side, 6)),
        Name: "Paperclip",
        F: flags,
        C: BLUE,
        AP: { N: appearance },
        Contents: textString(shown.join(", ")),
        FS: embedFile(document, names[index], { ...file, description: undefined }),
      }),
    );
  });
  // A new array is set with the old annotations first, which also covers a page that had none.
  page.set(PDFName.of("Annots"), context.obj([...(arrayEntry(page, "Annots")?.asArray() ?? []), ...pins]));
  return { bytes: await savePdf(document), count: files.length };
}

/** Where all of them lie on the sheet; on a small one they start at its lower left corner. */
function firstPlace({ width, height }: Size, point: Point, count: number): Point {
  const { x1, y1, x2, y2 } = inflateRect({ x1: 0, y1: 0, x2: width, y2: height }, -ICON_SIZE / 2);
  // Room is kept for the whole row: on a sheet 200 wide, three pins may start at 190 - 44 = 146 at
  // most. On one 50 wide, 40 - 44 is below the left bound, so the start is held at 10 and the row
  // may run over the edge.
  const room = { x1, y1, x2: Math.max(x1, x2 - (count - 1) * STEP), y2: Math.max(y1, y2) };
  return clampPointToRect(point, room);
}

interface Paperclip {
  readonly ref: PDFRef;
  readonly dict: PDFDict;
  readonly pageIndex: number;
}

function findPaperclip(document: PDFDocument, reference: string): Paperclip {
  for (const [pageIndex, { node: page }] of document.getPages().entries()) {
    const list = arrayEntry(page, "Annots");
    // References are compared as text, in the form "12 0 R" that the list gives out. A pin written
    // directly into the array is listed with an empty reference and so can't be found here.
    const ref = list?.asArray().find((entry) => String(entry) === reference);
    const dict = document.context.lookup(ref);
    // The subtype is checked too, so a reference to a link or form field is never read, moved or
    // removed as a paperclip.
    if (list && dict instanceof PDFDict && nameEntry(dict, "Subtype") === "FileAttachment") {
      return { ref: ref as PDFRef, dict, pageIndex };
    }
  }
  throw new PagesError("not-found", "That paperclip is not on the page any more.");
}

export async function readPageAttachment(bytes: Uint8Array, reference: string): Promise<Uint8Array> {
  const { dict } = findPaperclip(await loadPdf(bytes), reference);
  // A pin that is there but leads to no stream gets a sentence of its own, apart from that for a
  // pin that is gone.
  const stream = embeddedStream(entryOf(dict, "FS"));
  if (!stream) throw new PagesError("not-found", "That attachment has no file in it.");
  return fileBytes(stream);
}

/** Moves a paperclip, which stays a square on the page, and makes it larger or smaller. */
export async function setPageAttachmentRect(
  bytes: Uint8Array,
  reference: string,
  rect: readonly number[],
): Promise<Uint8Array> {
  if (rect.length !== 4 || !rect.every(Number.isFinite)) {
    throw new PagesError("range", "The paperclip's place is not a number.");
  }
  const document = await loadPdf(bytes);
  const { dict, pageIndex } = findPaperclip(document, reference);
  const { cropBox, userUnit } = pageInfoOf(document)[pageIndex];
  const wanted = rectFromArray(rect);
  // The upper limits are applied last and win over the minimum, so the square fits even a tiny
  // crop box. Points are divided by the user unit: at a unit of 2, the sides allowed are 5 to 60
  // in page units.
  const side = Math.min(
    Math.max(rectWidth(wanted), rectHeight(wanted), PAGE_ATTACH_SIZE.min / userUnit),
    PAGE_ATTACH_SIZE.max / userUnit,
    rectWidth(cropBox),
    rectHeight(cropBox),
  );
  const { x, y } = rectCentre(wanted);
  // The square grows or shrinks about the centre of the wanted rectangle, and only then is moved
  // into the crop box.
  const square = { x1: x - side / 2, y1: y - side / 2, x2: x + side / 2, y2: y + side / 2 };
  const { x1, y1, x2, y2 } = keepRectInside(square, cropBox);
  dict.set(PDFName.of("Rect"), document.context.obj([x1, y1, x2, y2]));
  return savePdf(document);
}

export async function removePageAttachment(bytes: Uint8Array, reference: string): Promise<Uint8Array> {
  const document = await loadPdf(bytes);
  const { ref, dict } = findPaperclip(document, reference);
  // Other programs give it a window for its text.
  const popup = dict.get(PDFName.of("Popup"));
  // References are cut before the collection, since an object that something still names would be
  // kept. The file itself is not severed here, so it can stay if something else in the document
  // leads to it.
  severReferences(document, new Set(popup instanceof PDFRef ? [ref, popup] : [ref]));
  collectGarbage(document);
  return savePdf(document);
}

/*
 * Checks a watermark's picture, embeds it, and finds it again on sheets already stamped. A new
 * file passes the limits before it is embedded, then gets a placement matrix that depends on no
 * page; the stamp's drawing multiplies that by the wanted width. The way back reads the drawn
 * operators and divides the width out, so that a picture can be stamped again through its
 * reference, without its file.
 */
import { dictEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Matrix } from "@quorvel/core/geometry/geometry";
import { multiplyMatrices } from "@quorvel/core/geometry/matrix";
import { turnedSize, uprightWay } from "@quorvel/core/pictures/jpegOrientation";
import { readPictureHeader } from "@quorvel/core/pictures/pictureHeader";
import { type PDFDocument, PDFName, PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { contentOps } from "../../content/streams/contentOps";
import { PagesError } from "../../frame/pagesError";
import { embedPicture, type PictureFile } from "../pageDrawing";
import { resourcePrefix, StampStreams } from "./stampStreams";

/** Of the picture of a watermark. */
export const WATERMARK_PICTURE_LIMITS = { bytes: 20_971_520, pixels: 40_000_000, side: 20_000 } as const;

/** The kind and size of a PNG or JPEG file; null for another one. */
export function imageHeaderSize(
  bytes: Uint8Array,
): { readonly type: PictureFile["type"]; readonly width: number; readonly height: number } | null {
  const header = readPictureHeader(bytes);
  return header && { type: header.type, width: header.width, height: header.height };
}

function checkedPicture(data: Uint8Array): PictureFile {
  if (data.length > WATERMARK_PICTURE_LIMITS.bytes)
    throw new PagesError("size", "The image is too large (over 20 MB).");
  const size = imageHeaderSize(data);
  if (!size) throw new PagesError("unreadable", "The image is not a PNG or JPEG file.");
  const { type, width, height } = size;
  // A side of 0 must not pass: `addPicture` divides by the width.
  const isSide = (side: number) => side >= 1 && side <= WATERMARK_PICTURE_LIMITS.side;
  // Both limits are needed: 20,000 by 20,000 keeps to the sides but has 400 million pixels.
  if (!isSide(width) || !isSide(height) || width * height > WATERMARK_PICTURE_LIMITS.pixels) {
    throw new PagesError("size", "The image has too many pixels (over 40 million).");
  }
  return { type, data };
}

/** The picture of a watermark in its document. */
export interface StampPicture {
  readonly ref: PDFRef;
  /** How it is drawn upright about the origin, one unit wide. */
  readonly place: Matrix;
}

export async function addPicture(document: PDFDocument, image: Uint8Array): Promise<StampPicture> {
  const picture = await embedPicture(document, checkedPicture(image));
  const way = uprightWay(image);
  const { width, height } = turnedSize(picture, way);
  // Taken from the size after turning, as a quarter turn swaps the sides. An upright picture of
  // 400 by 200 gives 0.5 and the place [1, 0, 0, 0.5, -0.5, -0.25].
  const steepness = height / width;
  return { ref: picture.ref, place: multiplyMatrices(way, [1, 0, 0, steepness, -0.5, -steepness / 2]) };
}

/** The picture that the present watermark has. */
export function placedPicture(document: PDFDocument): StampPicture {
  const streams = new StampStreams(document);
  // The first page whose watermark draws a picture decides; pages without one, or whose name leads
  // to no reference, are passed over.
  for (const { node } of document.getPages()) {
    const drawn = drawnPicture(streams.contentOn(node, "Watermark")?.content ?? "");
    const resources = drawn && dictEntry(node, "Resources");
    const ref = resources && dictEntry(resources, "XObject")?.get(PDFName.of(drawn.name));
    if (drawn && ref instanceof PDFRef) return { ref, place: drawn.place };
  }
  throw new PagesError("unreadable", "The picture is no longer on the sheets. Choose it again.");
}

/** What a watermark draws for its picture, and how wide; null for a text. */
export function drawnPicture(
  stamp: string,
): (Pick<StampPicture, "place"> & { readonly name: string; readonly width: number }) | null {
  let matrix: readonly number[] = [];
  for (const { op, operands } of contentOps(stamp)) {
    // Each `cm` replaces the one before instead of being combined with it. The last one before
    // `Do` holds only the picture's size and place, without the turn of the sheet or of the stamp.
    if (op === "cm") matrix = operands.map(Number);
    const name = op === "Do" ? (operands[0]?.slice(1) ?? "") : "";
    if (!name.startsWith(`${resourcePrefix("Watermark")}I`)) continue;
    const [a = 0, b = 0, c = 0, d = 0, e = 0, f = 0] = matrix;
    const width = Math.abs(a) + Math.abs(c); // one of them is 0
    // Also reached when no `cm` came before; dividing by 0 would spoil the place.
    if (width === 0) return null;
    // [300, 0, 0, 150, -150, -75] has the width 300 and gives back [1, 0, 0, 0.5, -0.5, -0.25].
    return { name, width, place: [a / width, b / width, c / width, d / width, e / width, f / width] };
  }
  return null;
}

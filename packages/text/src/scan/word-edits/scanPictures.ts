import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { formatPdfNumber } from "@quorvel/editing/content/stream/operations/serializeContent";
import { freeResourceName, ownSubDictionary } from "@quorvel/editing/content/stream/pageContents";
import { type PDFDict, type PDFDocument, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import type { RgbPicture } from "../scanPixels";

/** What the pictures are called among a page's resources, with a number behind it. */
export const WORD_PICTURE = "QwWord";
export const PAPER_PICTURE = "QwPaper";

/** Pictures that changes of words have put on a scan are a part of it, and change with its text. */
export function isPartOfScan(name: string | null | undefined): boolean {
  return name != null && [WORD_PICTURE, PAPER_PICTURE].some((prefix) => name.startsWith(prefix));
}

export interface PlacedPicture extends RgbPicture {
  /** On the page. */
  readonly rect: Rect;
  /** One byte a pixel: 255 hides what is under it. */
  readonly alpha?: Uint8Array;
}

/** Adds a picture to what a page can draw, and gives the content that draws it. */
export function addPagePicture(
  { context }: PDFDocument,
  resources: PDFDict,
  prefix: string,
  { width, height, rgb, alpha, rect }: PlacedPicture,
): string {
  const entries = { Type: "XObject", Subtype: "Image", Width: width, Height: height, BitsPerComponent: 8 };
  const mask = alpha && context.register(context.flateStream(alpha, { ...entries, ColorSpace: "DeviceGray" }));
  const colours = { ...entries, ColorSpace: "DeviceRGB", ...(mask && { SMask: mask }) };
  const pictures = ownSubDictionary(resources, "XObject");
  const name = freeResourceName(pictures, prefix);
  pictures.set(PDFName.of(name), context.register(context.flateStream(rgb, colours)));
  const place = [rectWidth(rect), 0, 0, rectHeight(rect), rect.x1, rect.y1].map(formatPdfNumber).join(" ");
  return `q ${place} cm /${name} Do Q\n`;
}

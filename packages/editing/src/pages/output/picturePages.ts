import type { Size } from "@quorvel/core/geometry/geometry";
import { multiplyMatrices } from "@quorvel/core/geometry/matrix";
import { turnedSize, uprightWay } from "@quorvel/core/pictures/jpegOrientation";
import { type PictureHeader, readPictureHeader } from "@quorvel/core/pictures/pictureHeader";
import { PDFDocument, type PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { savePdf } from "../frame/loadAndSavePdf";
import { MAX_PAGE_SIDE, MIN_PAGE_SIDE } from "../frame/pageSizes";
import { PagesError } from "../frame/pagesError";
import { setPages } from "../frame/pageTree";
import { IMPOSE_LIMITS } from "./impositionLimits";
import { contentNumbers, drawnPage, embedPicture, type PictureFile } from "./pageDrawing";

/** Its size is that of the upright picture. */
export interface ImageFacts extends Size {
  readonly type: PictureHeader["type"];
  /** The resolution that the file declares. */
  readonly dpi: number | null;
}

/** A picture and the size of its page, in points. */
export interface ImagePage extends PictureFile, Size {}

const [MIN_DPI, MAX_DPI] = [10, 2400];
const USUAL_DPI = 72;

export function readImageFacts(bytes: Uint8Array): ImageFacts {
  if (bytes.length > IMPOSE_LIMITS.imageBytes) {
    throw new PagesError("range", "The picture is too large (over 40 MB).");
  }
  const header = readPictureHeader(bytes);
  if (!header) throw new PagesError("unreadable", "Only PNG and JPEG pictures can be inserted.");
  const { type, resolution } = header;
  const { width, height } = turnedSize(header, uprightWay(bytes));
  if (width < 1 || height < 1 || width * height > IMPOSE_LIMITS.imagePixels) {
    throw new PagesError("range", "The picture is too large (over 100 million pixels).");
  }
  // PNG files hold whole pixels per metre, so 300 dpi reads as 299.9994.
  return { type, width, height, dpi: resolution && (Math.round(resolution.x) || null) };
}

/** A PDF of one page that is as large as the picture on paper. The given resolution wins over the file's own. */
export async function imagePagePdf(
  bytes: Uint8Array,
  dpi?: number | null,
): Promise<Size & { readonly bytes: Uint8Array }> {
  const { type, width, height, dpi: declared } = readImageFacts(bytes);
  const isUsable = (value: number | null | undefined): value is number =>
    !!value && value >= MIN_DPI && value <= MAX_DPI;
  const resolution = [dpi, declared].find(isUsable) ?? USUAL_DPI;
  const scale = Math.min(72 / resolution, MAX_PAGE_SIDE / Math.max(width, height));
  const size = { width: Math.max(width * scale, MIN_PAGE_SIDE), height: Math.max(height * scale, MIN_PAGE_SIDE) };
  return { bytes: await imagesToPdf([{ type, data: bytes, ...size }]), ...size };
}

/** A PDF with a page for each picture, which stands upright and fills it. The pictures and sizes must have been checked. */
export async function imagesToPdf(pictures: readonly ImagePage[]): Promise<Uint8Array> {
  const document = await PDFDocument.create({ updateMetadata: false });
  const pages: PDFRef[] = [];
  for (const { width, height, ...file } of pictures) {
    const picture = await embedPicture(document, file);
    const place = multiplyMatrices(uprightWay(file.data), [width, 0, 0, height, 0, 0]);
    const content = `q ${contentNumbers(place)} cm /Picture Do Q`;
    pages.push(drawnPage(document, { width, height }, content, { XObject: { Picture: picture.ref } }));
  }
  setPages(document, pages);
  return savePdf(document);
}

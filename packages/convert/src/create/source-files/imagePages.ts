/*
 * Turns PNG and JPEG files into a PDF with one page for each, in the order given. Each file is
 * checked by its size and header before it is embedded, then a page is made that the picture fills
 * completely. The first file that fails a check ends the whole run with a CreateError, so no
 * partial PDF comes back.
 */
import { multiplyMatrices } from "@quorvel/core/geometry/matrix";
import { turnedSize, uprightWay } from "@quorvel/core/pictures/jpegOrientation";
import { setPages } from "@quorvel/editing/pages/frame/pageTree";
import { contentNumbers, drawnPage, embedPicture } from "@quorvel/editing/pages/output/pageDrawing";
import { savePdfAsIs } from "@quorvel/pdf/library/pdfLibrary";
import { POINTS_PER_INCH } from "../../pictures/pictureOptions";
import { newDocument } from "./newDocument";
import { imageInfo } from "./pictureFiles";
import { CreateError, SOURCE_PICTURE_LIMITS } from "./sourceFileLimits";

export interface SourceFile {
  /** As the person chose it. */
  readonly name: string;
  readonly bytes: Uint8Array;
}

/** Readers show no larger pages. */
const MAX_SIDE = 14_400;

/** A page for each picture, upright and as large as the picture on paper. */
export async function pdfFromImages(files: readonly SourceFile[]): Promise<Uint8Array> {
  const document = await newDocument();
  const pages = [];
  for (const { name, bytes } of files) {
    if (bytes.length > SOURCE_PICTURE_LIMITS.bytes) throw new CreateError(`${name} is larger than 64 MB.`);
    const info = imageInfo(bytes);
    const unknown = `${name} is not a PNG or JPEG image.`;
    if (!info || info.w === 0 || info.h === 0) throw new CreateError(unknown);
    const { kind, w, h, dpiX, dpiY } = info;
    if (w * h > SOURCE_PICTURE_LIMITS.pixels) throw new CreateError(`${name} has more than 100 million pixels.`);
    const picture = await embedPicture(document, { type: kind, data: bytes }).catch((cause: unknown) => {
      throw new CreateError(unknown, { cause });
    });
    const way = uprightWay(bytes);
    const paper = turnedSize({ width: (w * POINTS_PER_INCH) / dpiX, height: (h * POINTS_PER_INCH) / dpiY }, way);
    // Shrinks both sides alike and never enlarges: 20,000 by 10,000 points gives 0.72 and a page
    // of 14,400 by 7,200.
    const scale = Math.min(1, MAX_SIDE / Math.max(paper.width, paper.height));
    const [width, height] = [paper.width * scale, paper.height * scale];
    // PDF paints an image into a unit square, so this stretches it to the page. Width and height
    // are already those of the turned picture.
    const place = multiplyMatrices(way, [width, 0, 0, height, 0, 0]);
    const content = `q ${contentNumbers(place)} cm /Picture Do Q`;
    pages.push(drawnPage(document, { width, height }, content, { XObject: { Picture: picture.ref } }));
  }
  setPages(document, pages);
  return savePdfAsIs(document);
}

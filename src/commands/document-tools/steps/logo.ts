/*
 * Checks a picture for use as a logo and draws it on each page of a PDF. The check reads type and
 * size from the picture's header, and stamping relies on the sizes it lets through. The place is
 * worked out on the page as a reader sees it, then carried over to the page as it is stored, so a
 * turned page shows the logo upright.
 */
import type { Matrix } from "@quorvel/core/geometry/geometry";
import { multiplyMatrices } from "@quorvel/core/geometry/matrix";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import { readPictureHeader } from "@quorvel/core/pictures/pictureHeader";
import { isSignedFile, loadPdf, savePdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import {
  contentNumbers,
  drawOver,
  embedPicture,
  PageResources,
  type PictureFile,
} from "@quorvel/editing/pages/output/pageDrawing";
import { pageInfoOf } from "@quorvel/editing/pages/sequence/pageGeometry";

const LOGO_LIMITS = { bytes: 2_097_152, side: 4096, pages: 2000 } as const;
const MARGIN = 36;
const LEAST_WIDTH = 8;

/** A picture that was checked, for a corner of every page. */
export interface Logo {
  readonly bytes: Uint8Array;
  readonly type: PictureFile["type"];
  /** In pixels. */
  readonly width: number;
  readonly height: number;
}

/** Fails with a sentence. */
export function checkLogo(bytes: Uint8Array): Logo {
  if (bytes.length > LOGO_LIMITS.bytes) throw new Error("The logo is larger than 2 MB");
  const header = readPictureHeader(bytes);
  if (!header) throw new Error("The logo must be a PNG or JPEG picture");
  const { type, width, height } = header;
  // Stamping divides by the width, so a zero must not get through.
  if (width === 0 || height === 0) throw new Error("The logo's size could not be read");
  if (Math.max(width, height) > LOGO_LIMITS.side) {
    throw new Error(`The logo is larger than ${LOGO_LIMITS.side} pixels on a side`);
  }
  return { bytes, type, width, height };
}

export interface LogoPlace {
  /** As "top-left": it stands in the middle where no side is named. */
  readonly position: string;
  /** In points. */
  readonly width: number;
  readonly allowSigned: boolean;
}

export async function stampLogo(
  bytes: Uint8Array,
  logo: Logo,
  { position, width, allowSigned }: LogoPlace,
): Promise<{ readonly bytes: Uint8Array; readonly pages: number }> {
  if (!allowSigned && (await isSignedFile(bytes))) {
    throw new Error("Signed file: adding a logo would invalidate the signature");
  }
  const document = await loadPdf(bytes);
  const infos = pageInfoOf(document);
  if (infos.length > LOGO_LIMITS.pages) throw new Error(`More than ${LOGO_LIMITS.pages} pages`);
  // Embedded once, before the loop; each page then refers to the same picture.
  const picture = await embedPicture(document, { type: logo.type, data: logo.bytes });
  for (const [index, { node }] of document.getPages().entries()) {
    const page = readerSpace(infos[index]);
    // A wide logo shrinks to fit between the margins. A page 70 wide leaves 70 - 72 = -2, so the
    // least width of 8 takes over; a smaller width that was asked for still stays as it is.
    const shownWidth = Math.min(width, Math.max(LEAST_WIDTH, page.width - 2 * MARGIN));
    const shownHeight = (shownWidth * logo.height) / logo.width;
    const right = page.width - MARGIN - shownWidth;
    // For a width of 100 on a page 600 wide, x is 36 at the left, 600 - 36 - 100 = 464 at the
    // right and 250 in the middle.
    const x = position.endsWith("left") ? MARGIN : position.endsWith("right") ? right : (page.width - shownWidth) / 2;
    // Any position that doesn't start with "top" stands at the bottom.
    const y = position.startsWith("top") ? page.height - MARGIN - shownHeight : MARGIN;
    // PDF draws a picture into a square of side 1, so the scale is the shown size itself.
    const upright: Matrix = [shownWidth, 0, 0, shownHeight, x, y];
    const name = new PageResources(node).add("XObject", "QwLogo", picture.ref);
    const matrix = contentNumbers(multiplyMatrices(upright, page.toPage));
    // The q and Q keep the matrix from affecting what is drawn later.
    drawOver(document, node, `q ${matrix} cm /${name} Do Q`);
  }
  return { bytes: await savePdf(document), pages: infos.length };
}

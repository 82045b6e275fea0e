import type { Size } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { withResolution } from "@quorvel/core/pictures/pictureResolution";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import type { RendererPage } from "@quorvel/viewer/document/renderer/rendererLibrary";
import type { PagePictureFile } from "../reading/pageRecord";

export type PictureType = "png" | "jpeg";

interface DrawOptions {
  /** Pixels of a point. */
  readonly scale: number;
  readonly markups: boolean;
  readonly signal?: AbortSignal;
}

/** A page as it is shown, in points. */
export async function pageSizeOf(document: PdfDocument, index: PageIndex): Promise<Size> {
  const { width, height } = (await pageOf(document, index)).getViewport({ scale: 1 });
  return { width, height };
}

/** Draws a whole page on white. */
export async function drawPageAsPicture(
  document: PdfDocument,
  index: PageIndex,
  { scale, markups, signal }: DrawOptions,
): Promise<HTMLCanvasElement> {
  const { rotate: rotation, userUnit } = await pageOf(document, index);
  const whole = { page: index, rotation, region: null, devicePixelRatio: 1, role: "page" } as const;
  const { pixels } = await document.render({ ...whole, zoom: scale * userUnit, includeAnnotations: markups }, signal);
  return pixels as HTMLCanvasElement; // in a page it is always one
}

async function pageOf(document: PdfDocument, index: PageIndex): Promise<RendererPage> {
  const page = await document.readPage(index);
  if (!page) throw new Error(`Page ${index + 1} could not be read.`);
  return page;
}

interface EncodingOptions {
  readonly quality?: number;
  /** Told in the file, for a picture that has a size on paper. */
  readonly dpi?: number;
}

/** Takes the canvas apart: its memory is needed for the next page. */
export async function encodePicture(
  canvas: HTMLCanvasElement,
  type: PictureType,
  { quality, dpi }: EncodingOptions = {},
): Promise<PagePictureFile> {
  const { width, height } = canvas;
  try {
    const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, `image/${type}`, quality));
    if (!blob) throw new Error("The page could not be drawn");
    const bytes = new Uint8Array(await blob.arrayBuffer());
    return { bytes: dpi ? withResolution(bytes, dpi) : bytes, width, height };
  } finally {
    canvas.width = 0;
    canvas.height = 0;
  }
}

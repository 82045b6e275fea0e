import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { luminance } from "@quorvel/core/geometry/colour";
import type { Size } from "@quorvel/core/geometry/geometry";
import type { ImagePage } from "@quorvel/editing/pages/output/picturePages";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import { ANNOTATION_MODE, type RendererPage } from "@quorvel/viewer/document/renderer/rendererLibrary";

export interface PictureOptions {
  /** Pictures of huge pages are coarser. */
  readonly dpi: number;
  /** From 0 to 1. */
  readonly quality: number;
  readonly grey?: boolean;
}

/** Annotations as they are printed, and fields as plain pictures. */
export const PRINT_RENDER = { annotationMode: ANNOTATION_MODE.appearances, intent: "print" } as const;

const POINTS_PER_INCH = 72;
const MAX_PIXELS = 40_000_000;
/** Grey is made of so many rows at a time. */
const BAND = 256;

/** A file whose pages are drawn as a printer gets them. */
export class PrintedFile {
  private constructor(private readonly document: PdfDocument) {}

  /** Lets go of the file when the work with it has ended, however that goes. */
  static async use<Result>(bytes: Uint8Array, work: (file: PrintedFile) => Promise<Result>): Promise<Result> {
    const { cmapBaseUrl, openPdfWithRenderer } = await import("@quorvel/viewer/document/opening");
    const document = await openPdfWithRenderer(bytes, { cMapUrl: cmapBaseUrl() });
    try {
      return await work(new PrintedFile(document));
    } finally {
      await document.destroy();
    }
  }

  get pageCount(): number {
    return this.document.pageCount;
  }

  /** Of the first pages, as they are seen, in points. */
  async sizes(count = this.pageCount): Promise<Size[]> {
    const sizes: Size[] = [];
    for (let page = 0; page < Math.min(count, this.pageCount); page++) sizes.push(sizeOf(await this.#page(page)));
    return sizes;
  }

  /** Draws the first pages one after the other. The next one waits until the picture was taken. */
  async draw(count: number, options: PictureOptions, take: (picture: Blob, size: Size) => unknown): Promise<void> {
    for (let index = 0; index < count; index++) {
      pagePanelStore.set({ progress: { done: index, total: count } });
      const page = await this.#page(index);
      await take(await pictureOf(page, options), sizeOf(page));
    }
  }

  #page(index: number): Promise<RendererPage> {
    return this.document.rendererDocument.getPage(index + 1);
  }
}

function sizeOf(page: RendererPage): Size {
  const { width, height } = page.getViewport({ scale: 1 });
  return { width, height };
}

async function pictureOf(page: RendererPage, { dpi, quality, grey }: PictureOptions): Promise<Blob> {
  const { width, height } = sizeOf(page);
  const scale = Math.min(dpi / POINTS_PER_INCH, Math.sqrt(MAX_PIXELS / (width * height)));
  const viewport = page.getViewport({ scale });
  const canvas = new OffscreenCanvas(Math.ceil(viewport.width), Math.ceil(viewport.height));
  try {
    const canvasContext = canvas.getContext("2d", { willReadFrequently: grey });
    if (!canvasContext) throw new Error("no canvas");
    await page.render({ canvasContext, viewport, background: "#fff", ...PRINT_RENDER }).promise;
    if (grey) makeGrey(canvasContext);
    return await canvas.convertToBlob({ type: "image/jpeg", quality });
  } catch (cause) {
    throw new Error("the page image could not be made", { cause });
  } finally {
    // The next page needs the room.
    canvas.width = 1;
    canvas.height = 1;
    page.cleanup();
  }
}

function makeGrey(context: OffscreenCanvasRenderingContext2D): void {
  const { width, height } = context.canvas;
  for (let top = 0; top < height; top += BAND) {
    const band = context.getImageData(0, top, width, Math.min(BAND, height - top));
    const { data } = band;
    for (let at = 0; at < data.length; at += 4) {
      const grey = Math.round(luminance(data[at], data[at + 1], data[at + 2]));
      data[at] = grey;
      data[at + 1] = grey;
      data[at + 2] = grey;
    }
    context.putImageData(band, 0, top);
  }
}

/** Every page as a picture. */
export function pageImages(bytes: Uint8Array, dpi: number, grey: boolean): Promise<ImagePage[]> {
  return PrintedFile.use(bytes, async (file) => {
    const pages: ImagePage[] = [];
    await file.draw(file.pageCount, { dpi, quality: dpi > 150 ? 0.9 : 0.75, grey }, async (picture, size) => {
      pages.push({ type: "jpg", data: new Uint8Array(await picture.arrayBuffer()), ...size });
    });
    return pages;
  });
}

/*
 * Turns a chosen range of PDF pages into picture files, one page after another.
 * renderPagesToImages reads the range, works out each page's size in pixels, lets the collector of
 * files refuse it, draws the page and hands the canvas over. The collector makes either a file for
 * each page or a single TIFF of all pages, and its finish comes once, after the last add. Each
 * canvas is emptied when it has been encoded, before the next page is drawn.
 */
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import { drawPageAsPicture, encodePicture, pageSizeOf } from "./drawnPages";
import {
  clampQuality,
  type ImageFormat,
  oneTiffName,
  type PixelSize,
  pageImageFileName,
  parsePictureRange,
  pixelSize,
} from "./pictureOptions";
import { canvasRows } from "./pixelRows";
import { TIFF_MAX_PIXELS, type TiffCompression, TiffWriter } from "./tiff";

export interface PageImageOptions {
  readonly format: ImageFormat;
  readonly dpi: number | string;
  /** Pages as they were typed. */
  readonly range: string;
  readonly markups: boolean;
  /** Of JPEG pictures, in percents. */
  readonly quality: number;
  /** One TIFF file for all pages. */
  readonly oneTiff: boolean;
  readonly tiffCompression: TiffCompression;
}

export interface PageImageFile {
  readonly name: string;
  readonly bytes: Uint8Array;
  readonly width: number;
  readonly height: number;
  /** Whether a page was too large for the resolution asked for. */
  readonly reduced: boolean;
}

interface ImageRun {
  readonly signal?: AbortSignal;
  /** Told before each page, and once more at the end. */
  readonly onProgress?: (done: number, count: number) => void;
}

/** Draws the chosen pages as files. Fails with a sentence. */
export async function renderPagesToImages(
  document: PdfDocument,
  options: PageImageOptions,
  base: string,
  { signal, onProgress }: ImageRun = {},
): Promise<PageImageFile[]> {
  const pages = parsePictureRange(options.range, document.pageCount);
  // Null stands for text that can't be read; an empty list comes from asking for all pages of a
  // document that has none. From here on there is at least one page, which pages.at(-1) and
  // OneTiff.finish rely on.
  if (!pages?.length) throw new Error("The page range is not valid for this drawing");
  const files =
    options.format === "tiff" && options.oneTiff
      ? new OneTiff(options, base)
      : new FileEach(options, base, pages.at(-1)!);
  for (const [index, page] of pages.entries()) {
    signal?.throwIfAborted();
    onProgress?.(index, pages.length);
    // Page numbers start at 1, the document's indexes at 0.
    const { width, height } = await pageSizeOf(document, page - 1);
    const size = pixelSize(width, height, options.dpi);
    // Comes before the drawing, so that a page too much for the file costs no canvas.
    files.expect(size);
    const drawing = { scale: size.scale, markups: options.markups, signal };
    await files.add(page, drawnAs(size, await drawPageAsPicture(document, page - 1, drawing)));
  }
  onProgress?.(pages.length, pages.length);
  return files.finish();
}

interface DrawnPage extends Pick<PixelSize, "dpi" | "reduced"> {
  readonly canvas: HTMLCanvasElement;
}

/** The browser may have had no canvas so large. */
function drawnAs({ width, dpi, reduced }: PixelSize, canvas: HTMLCanvasElement): DrawnPage {
  // One pixel less still counts as the full size. A canvas wanted 2000 wide at 300 dpi that came
  // out 1000 wide is told as 150 dpi and reduced, so its size on paper stays the same.
  if (canvas.width >= width - 1) return { canvas, dpi, reduced };
  return { canvas, dpi: Math.round((dpi * canvas.width) / width), reduced: true };
}

interface ImageFiles {
  /** Fails when a page of that size is too much. */
  expect(size: PixelSize): void;
  add(page: PageNumber, drawn: DrawnPage): Promise<void>;
  finish(): PageImageFile[];
}

class FileEach implements ImageFiles {
  readonly #files: PageImageFile[] = [];

  constructor(
    private readonly options: PageImageOptions,
    private readonly base: string,
    private readonly lastPage: PageNumber,
  ) {}

  /**
   * Files of single pages share no sum of pixels, so there is nothing to refuse.
   */
  expect(): void {}

  async add(page: PageNumber, drawn: DrawnPage): Promise<void> {
    const { format } = this.options;
    const name = pageImageFileName(this.base, page, this.lastPage, format);
    const { canvas, dpi, reduced } = drawn;
    if (format === "tiff") {
      const writer = new TiffWriter(this.options.tiffCompression);
      const size = await addCanvas(writer, drawn);
      this.#files.push({ name, bytes: writer.finish(), ...size, reduced });
      return;
    }
    // 85 percent becomes 0.85; PNG is given no quality.
    const quality = format === "jpeg" ? clampQuality(this.options.quality) : undefined;
    // encodePicture empties the canvas itself, as addCanvas does for TIFF.
    this.#files.push({ name, ...(await encodePicture(canvas, format, { quality, dpi })), reduced });
  }

  finish(): PageImageFile[] {
    return this.#files;
  }
}

class OneTiff implements ImageFiles {
  readonly #writer: TiffWriter;
  readonly #name: string;
  #pixels = 0;
  #first: { readonly width: number; readonly height: number } | null = null;
  #reduced = false;

  constructor({ tiffCompression }: PageImageOptions, base: string) {
    this.#writer = new TiffWriter(tiffCompression);
    this.#name = oneTiffName(base);
  }

  expect({ width, height }: PixelSize): void {
    // Adds up the sizes asked for, so a canvas that comes out smaller gives nothing back.
    this.#pixels += width * height;
    if (this.#pixels <= TIFF_MAX_PIXELS) return;
    throw new Error("Too many pixels for one TIFF file: choose one file per page, fewer pages or a lower resolution");
  }

  async add(_: PageNumber, drawn: DrawnPage): Promise<void> {
    const size = await addCanvas(this.#writer, drawn);
    // The result has room for one size, so that of the first page is told.
    this.#first ??= size;
    // One reduced page marks the whole file.
    this.#reduced ||= drawn.reduced;
  }

  finish(): PageImageFile[] {
    return [{ name: this.#name, bytes: this.#writer.finish(), ...this.#first!, reduced: this.#reduced }];
  }
}

async function addCanvas(writer: TiffWriter, { canvas, dpi }: DrawnPage) {
  // Read before the canvas is emptied, since the caller still needs them.
  const { width, height } = canvas;
  try {
    // Awaited within the try, because the rows are taken from the canvas only when the writer asks
    // for them; emptying it sooner would lose them.
    await writer.add({ width, height, dpi }, canvasRows(canvas));
    return { width, height };
  } finally {
    canvas.width = 0;
    canvas.height = 0;
  }
}

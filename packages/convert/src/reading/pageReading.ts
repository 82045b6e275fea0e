import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import type { Matrix } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import { ANNOTATION_MODE, type FontObject, type RendererPage } from "@quorvel/viewer/document/renderer/rendererLibrary";
import { drawPageAsPicture, encodePicture, type PictureType } from "../pictures/drawnPages";
import { withOpenFile } from "../pictures/openFile";
import { POINTS_PER_INCH } from "../pictures/pictureOptions";
import type { PagePictureFile, PageReading } from "./pageRecord";
import { RuleReader } from "./ruledLines";
import { LineBuilder } from "./textLines";

const RENDER_DPI = 150;
const RENDER_MAX_PIXELS = 16_000_000;

const JPEG_QUALITY = 0.9;
const SIZE_UNTOLD = 10;
/** A box that covers more of the page is its ground or its frame. */
const MAX_FILL_SHARE = 0.8;
/** Operations looked at before input may get a turn. */
const SLICE = 20_000;
const SLICE_MS = 12;

export interface ReadingOptions {
  /** Text is read unless this says otherwise. */
  readonly text?: boolean;
  /** As `text`, for lines and for what is bold or italic, which take long on heavy drawings. */
  readonly looks?: boolean;
  /** Draws each page, too. */
  readonly render?: PictureType;
  readonly signal?: AbortSignal;
  readonly onProgress?: (page: PageIndex, count: number) => void;
}

/** Reads the pages of a file for writing them in another form. Fails as a whole when one of them can't be read. */
export function readPagesForWriting(bytes: Uint8Array, options: ReadingOptions = {}): Promise<PageReading[]> {
  return withOpenFile(bytes, options.signal, async (document) => {
    const pages: PageReading[] = [];
    for (let page = 0; page < document.pageCount; page++) {
      options.signal?.throwIfAborted();
      options.onProgress?.(page, document.pageCount);
      pages.push(await readPage(document, page, options));
    }
    return pages;
  });
}

async function readPage(document: PdfDocument, index: PageIndex, options: ReadingOptions): Promise<PageReading> {
  const page = await document.readPage(index);
  if (!page) throw new Error(`Page ${index + 1} could not be read.`);
  const { width, height } = page.getViewport({ scale: 1 });
  try {
    // The renderer has a page's fonts only once it has what the page paints.
    const rules = options.looks === false ? {} : await readRules(page, options.signal);
    return {
      width,
      height,
      lines: options.text === false ? [] : await readLines(page),
      ...rules,
      ...(options.render && { picture: await pictureOf(document, index, renderScale(width, height), options) }),
    };
  } finally {
    page.cleanup();
  }
}

/** So that no picture has more than 16 megapixels. */
export function renderScale(width: number, height: number): number {
  const scale = RENDER_DPI / POINTS_PER_INCH;
  return Math.min(scale, Math.sqrt(RENDER_MAX_PIXELS / (width * height)));
}

async function pictureOf(
  document: PdfDocument,
  page: PageIndex,
  scale: number,
  { render = "png", signal }: ReadingOptions,
): Promise<PagePictureFile> {
  return encodePicture(await drawPageAsPicture(document, page, { scale, markups: true, signal }), render, JPEG_QUALITY);
}

async function readLines(page: RendererPage): Promise<PageReading["lines"]> {
  const viewport = page.getViewport({ scale: 1 });
  const { items } = await page.getTextContent();
  const styles = new FontStyles(page);
  const lines = new LineBuilder();
  for (const item of items) {
    if (!("str" in item)) continue;
    // Fonts may have blanks that they don't call so.
    const text = item.str.replace(/\p{Cc}/gu, " ");
    if (text.trim() === "") continue;
    const [a, b, , , e, f] = item.transform;
    const [x, top] = viewport.convertToViewportPoint(e, f);
    if (!Number.isFinite(x) || !Number.isFinite(top)) continue;
    const size = (Math.hypot(a, b) || item.height || SIZE_UNTOLD) * page.userUnit;
    lines.add({ x, top, w: item.width * page.userUnit, text, size, ...styles.of(item.fontName) });
  }
  return lines.lines;
}

interface FontStyle {
  readonly bold: boolean;
  readonly italic: boolean;
}

/** What the fonts of a page look like, as far as they tell. */
class FontStyles {
  readonly #known = new Map<string, FontStyle>();

  constructor(private readonly page: RendererPage) {}

  of(id: string): FontStyle {
    const known = this.#known.get(id) ?? this.#read(id);
    this.#known.set(id, known);
    return known;
  }

  #read(id: string): FontStyle {
    const { commonObjs } = this.page;
    const { name = "", bold, black, italic } = (commonObjs.has(id) ? commonObjs.get(id) : {}) as FontObject;
    return {
      bold: bold === true || black === true || /bold|black|heavy|demi/i.test(name),
      italic: italic === true || /italic|oblique/i.test(name),
    };
  }
}

/** Without markups: their texts aren't read either. */
async function readRules(page: RendererPage, signal?: AbortSignal): Promise<Pick<PageReading, "rules" | "fills">> {
  const { width, height, transform } = page.getViewport({ scale: 1 });
  const list = await page.getOperatorList({ annotationMode: ANNOTATION_MODE.none });
  const reader = new RuleReader(transform as unknown as Matrix);
  const pause = pauseEvery(SLICE_MS);
  for (let from = 0; from < list.fnArray.length && !reader.isFull; from += SLICE) {
    reader.read(list, from, from + SLICE);
    await pause();
    signal?.throwIfAborted();
  }
  const rules = reader.rules.filter(({ x1, y1, x2, y2 }) => [x1, y1, x2, y2].every(Number.isFinite));
  const fills = reader.fills.filter(({ x1, y1, x2, y2 }) => (x2 - x1) * (y2 - y1) < MAX_FILL_SHARE * width * height);
  return { ...(rules.length > 0 && { rules }), ...(fills.length > 0 && { fills }) };
}

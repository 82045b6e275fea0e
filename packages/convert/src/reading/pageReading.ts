import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import type { Matrix } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { drawnGlyphs, fontsOf } from "@quorvel/viewer/document/drawnGlyphs";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import {
  ANNOTATION_MODE,
  type FontObject,
  type OperatorList,
  type RendererPage,
  type RendererTextItem,
} from "@quorvel/viewer/document/renderer/rendererLibrary";
import { drawPageAsPicture, encodePicture, type PictureType } from "../pictures/drawnPages";
import { withOpenFile } from "../pictures/openFile";
import { POINTS_PER_INCH } from "../pictures/pictureOptions";
import { leanOfLines } from "./leaningLines";
import type { PagePictureFile, PageReading } from "./pageRecord";
import { isCrossed, levelLetters, markParted, partedText } from "./partedTexts";
import { RuleReader } from "./ruledLines";
import { LineBuilder, type TextShow } from "./textLines";

const RENDER_DPI = 150;
const RENDER_MAX_PIXELS = 16_000_000;

const JPEG_QUALITY = 0.9;
const SIZE_UNTOLD = 10;
/** From the line that letters stand on to their middle, as a share of their size. */
const MIDDLE = 0.3;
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
    const painted = options.looks === false ? null : await readPainted(page, options.signal);
    return {
      width,
      height,
      lines: options.text === false ? [] : await readLines(page, painted),
      ...painted?.marks,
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
  const canvas = await drawPageAsPicture(document, page, { scale, markups: true, signal });
  return encodePicture(canvas, render, { quality: JPEG_QUALITY, dpi: Math.round(scale * POINTS_PER_INCH) });
}

async function readLines(page: RendererPage, painted: Painted | null): Promise<PageReading["lines"]> {
  const toView = page.getViewport({ scale: 1 }).transform as unknown as Matrix;
  const { items } = await page.getTextContent();
  const styles = new FontStyles(page);
  const shows: TextShow[] = [];
  const rules = painted?.marks.rules ?? [];
  let letters: ReturnType<typeof levelLetters> | null = null;
  for (const item of items) {
    if (!("str" in item)) continue;
    // Fonts may have blanks that they don't call so.
    const text = item.str.replace(/\p{Cc}/gu, " ");
    if (text.trim() === "") continue;
    const place = placeOf(item, toView, page.userUnit);
    if (!Number.isFinite(place.x) || !Number.isFinite(place.top)) continue;
    const show = { ...place, text, ...styles.of(item.fontName) };
    if (!painted || !isCrossed(rules, show)) {
      shows.push(show);
      continue;
    }
    letters ??= levelLetters(drawnGlyphs(painted.list, await fontsOf(page, painted.list)).glyphs, toView);
    shows.push(...partedText(show, rules, letters, item.dir === "rtl"));
  }
  const lines = new LineBuilder();
  const lean = leanOfLines(shows);
  for (const show of shows) lines.add({ ...show, x: show.x + lean * show.top, top: show.top - lean * show.x });
  return rules.length > 0 ? lines.lines.map((line) => markParted(line, rules)) : lines.lines;
}

/** Text that runs up or down the page takes one letter's room in the middle of its length. */
function placeOf(
  { transform, width, height }: RendererTextItem,
  toView: Matrix,
  userUnit: number,
): Pick<TextShow, "x" | "top" | "w" | "size"> {
  const [a, b, , , e, f] = transform;
  const size = (Math.hypot(a, b) || height || SIZE_UNTOLD) * userUnit;
  const w = width * userUnit;
  const { x, y: top } = transformPoint(toView, { x: e, y: f });
  const end = transformPoint(toView, { x: e + a, y: f + b });
  const [dx, dy] = [end.x - x, end.y - top];
  if (Math.abs(dy) <= Math.abs(dx)) return { x: dx < 0 ? x - w : x, top, w, size };
  const down = Math.sign(dy);
  // From the line that its letters stand on to their tops: so there is a blank to the next line of the text beside it.
  return {
    x: down > 0 ? x : x - 2 * MIDDLE * size,
    top: top + (down * w) / 2 + MIDDLE * size,
    w: 2 * MIDDLE * size,
    size,
  };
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

/** What a page paints itself, and the lines and boxes in it. */
interface Painted {
  readonly list: OperatorList;
  readonly marks: Pick<PageReading, "rules" | "fills">;
}

/** Without markups: their texts aren't read either. */
async function readPainted(page: RendererPage, signal?: AbortSignal): Promise<Painted> {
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
  return { list, marks: { ...(rules.length > 0 && { rules }), ...(fills.length > 0 && { fills }) } };
}

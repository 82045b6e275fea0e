/*
 * Turns a page, or an area of it, into words placed in page units. The page is drawn once, cut and
 * straightened, and then read by the engine as a drawing, as a page of text, or as both where that
 * can't be told. Drawings are read in further directions as well, and the results are merged. Word
 * positions go back through each of these steps in reverse, so a new step on the picture needs its
 * counterpart in `place` or `back`.
 */
import type { Matrix, Point, Rect } from "@quorvel/core/geometry/geometry";
import { invertMatrix, transformPoint } from "@quorvel/core/geometry/matrix";
import { rectCorners, rectFromPoints, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import {
  ANNOTATION_MODE,
  type PageViewport,
  type RendererPage,
} from "@quorvel/viewer/document/renderer/rendererLibrary";
import type { RecognisedBlock } from "../recognisedText";
import { type OcrWord, ocrWordsFromBlocks, surestWords } from "../textLayer";
import { withFootMarks } from "./footMarks";
import { type OcrEngine, ocrEngineParams } from "./ocrEngine";
import {
  lineInkShare,
  type OcrMode,
  type OcrPageKind,
  ocrMinConfidence,
  ocrModeFor,
  pageKindFromLines,
} from "./pageKind";
import { ocrPrepOptions, prepareScanForOcr, releaseCanvases, unrotateOcrPoint } from "./scanPreparation";
import { isMoreThanOneSign, sureWords, type TurnedPicture, turnUpright, wholeTurned } from "./turnedScans";

const MOST_PIXELS = 40_000_000;
const LONGEST_SIDE = 16_000;
const POINTS_PER_INCH = 72;
/** Of an area: in page units, and in pixels. */
const LEAST_AREA = 6;
const LEAST_PIXELS = 2;

const OCR_DPI = 300;

/** Pixels for a point, for a page of that size in points. */
export function ocrRenderScale(width: number, height: number): number {
  // The smallest of three limits counts. A page of 595 by 842 points gets the full 300 / 72, about
  // 4.17 pixels for a point; one of 2384 by 3370 gets about 2.23, as 40 million pixels allow no
  // more. A size of zero or NaN would spoil the divisions and gets the wanted scale.
  const wanted = OCR_DPI / POINTS_PER_INCH;
  if (!(width > 0 && height > 0)) return wanted;
  return Math.min(wanted, Math.sqrt(MOST_PIXELS / (width * height)), LONGEST_SIDE / Math.max(width, height));
}

export interface ReadPageOptions {
  /** In page units; the whole page without one. */
  readonly area?: Rect | null;
  /** What the page is, if the person knows. */
  readonly layout?: OcrMode | "auto";
}

/** Reads the text in the picture of a page. Markups aren't read. */
export async function ocrReadPage(
  page: RendererPage,
  engine: OcrEngine,
  { area = null, layout = "auto" }: ReadPageOptions = {},
): Promise<OcrWord[]> {
  const [words] = await ocrReadPageAs([layout], page, engine, area);
  return words!;
}

/** The same for each layout, but for those that come to the same on this page. */
export async function ocrReadPageAs(
  layouts: readonly (OcrMode | "auto")[],
  page: RendererPage,
  engine: OcrEngine,
  area: Rect | null,
): Promise<OcrWord[][]> {
  const { width, height } = page.getViewport({ scale: 1 });
  const scale = ocrRenderScale(width, height);
  const viewport = page.getViewport({ scale });
  const canvases = [await drawPageForOcr(page, viewport)];
  try {
    // The set drops layouts that come to the same: "auto" on a page that looks like a drawing,
    // beside "drawing", gives one reading. There may thus be fewer results than layouts, in the
    // order in which the kinds first came up. "auto" judges the whole page, even when an area is
    // read.
    const kinds = new Set(layouts.map((layout) => (layout === "auto" ? kindOf(canvases[0]!) : layout)));
    const cut = area ? cutOut(canvases[0]!, area, viewport) : { canvas: canvases[0]!, x: 0, y: 0 };
    // Without an area this is the page's own canvas again, so the list to release may hold it
    // twice.
    canvases.push(cut.canvas);
    const { canvas, angle } = prepareScanForOcr(cut.canvas, ocrPrepOptions());
    canvases.push(canvas);
    const before = angle === 0 ? (point: Point) => point : unrotateOcrPoint(angle, canvas);
    const toPage = invertMatrix(viewport.transform as unknown as Matrix);
    // Undoes the steps last to first: the straightening, the cut, then the scale and turn of the
    // view. With a cut at (400, 300), the unturned pixel (100, 50) is (500, 350) in the picture of
    // the page.
    const place = (pixel: Point) => {
      const { x, y } = before(pixel);
      return transformPoint(toPage, { x: x + cut.x, y: y + cut.y });
    };
    const read = async (picture: OffscreenCanvas, mode: OcrMode) =>
      withFootMarks(await engine.recognise(picture, ocrEngineParams(scale, mode)), picture);
    const readings: OcrWord[][] = [];
    for (const kind of kinds) readings.push(await readPicture(canvas, kind, place, read));
    return readings;
  } finally {
    releaseCanvases(canvases);
  }
}

/** Reads a picture as it lies, and in the other directions where it is a drawing. */
async function readPicture(
  canvas: OffscreenCanvas,
  kind: OcrPageKind,
  place: (pixel: Point) => Point,
  read: (picture: OffscreenCanvas, mode: OcrMode) => Promise<readonly RecognisedBlock[]>,
): Promise<OcrWord[]> {
  const { blocks, mode } = await readAs(kind, (mode) => read(canvas, mode));
  const words = ocrWordsFromBlocks(blocks, place, ocrMinConfidence(mode));
  const upright = await turnUpright(canvas, blocks, (picture) => read(picture, "drawing"));
  if (!upright && mode === "document") return words;
  // `canvas` is the turned picture here, not the outer one. It is released as soon as it is read,
  // so that large turned pictures don't pile up, while the outer one is still needed for further
  // turns.
  const readTurned = async ({ canvas, back }: TurnedPicture, kind: OcrPageKind) => {
    try {
      const { blocks, mode } = await readAs(kind, (mode) => read(canvas, mode));
      return { words: ocrWordsFromBlocks(blocks, (pixel) => place(back(pixel)), ocrMinConfidence(mode)), mode };
    } finally {
      releaseCanvases([canvas]);
    }
  };
  // A reading as a document lets in words from a confidence of 30. Beside the other directions of
  // a drawing they must reach its 70.
  const sure = words.filter(({ conf }) => conf >= ocrMinConfidence("drawing"));
  const level = upright ? await readTurned(upright, kind) : { words: sure, mode };
  // A page of text runs one way. In a drawing it also runs up and down the sheet.
  if (level.mode === "document") return level.words;
  const ways = [level.words];
  // A quarter turn to either side of the upright direction. If that is 1, these are 2 and (1 + 3)
  // % 4 = 0, and 0 is the picture as it lies, whose sure words are there already.
  for (const side of [1, 3]) {
    const quarters = ((upright?.quarters ?? 0) + side) % 4;
    ways.push(quarters === 0 ? sure : (await readTurned(wholeTurned(canvas, quarters), "drawing")).words);
  }
  return readAllWays(ways);
}

/** Single signs count in the direction in which most text runs. */
function readAllWays(ways: readonly (readonly OcrWord[])[]): OcrWord[] {
  // The direction with the most words gives all of them, the others only those of more than one
  // sign. With equal counts the sort keeps the order, so the level reading goes first.
  const [most = [], ...others] = ways.toSorted((a, b) => b.length - a.length);
  return surestWords([...most, ...others.flat().filter(({ text }) => isMoreThanOneSign(text))]);
}

interface Reading {
  readonly blocks: readonly RecognisedBlock[];
  readonly mode: OcrMode;
}

/** Where it can't be told what a page is, the better one of both readings counts. */
async function readAs(
  kind: OcrPageKind,
  read: (mode: OcrMode) => Promise<readonly RecognisedBlock[]>,
): Promise<Reading> {
  // For "both" the document reading comes first and also wins a tie: the drawing needs more sure
  // words, not as many.
  const mode = kind === "both" ? "document" : kind;
  const blocks = await read(mode);
  if (kind !== "both") return { blocks, mode };
  const asDrawing = await read("drawing");
  return ocrModeFor(sureWords(blocks), sureWords(asDrawing)) === "drawing"
    ? { blocks: asDrawing, mode: "drawing" }
    : { blocks, mode };
}

/** On white, without markups. The transform moves what is drawn, for a part of a page. */
export async function drawPageForOcr(
  page: RendererPage,
  viewport: PageViewport,
  { width, height } = { width: viewport.width, height: viewport.height },
  transform?: readonly number[],
): Promise<OffscreenCanvas> {
  const canvas = new OffscreenCanvas(Math.max(1, Math.round(width)), Math.max(1, Math.round(height)));
  const canvasContext = canvas.getContext("2d", { willReadFrequently: true });
  if (!canvasContext) throw new Error("there is no room for the picture of the page");
  const annotationMode = ANNOTATION_MODE.none;
  await page.render({ canvasContext, viewport, transform, background: "#fff", annotationMode }).promise;
  return canvas;
}

/**
 * Takes the pixels of the whole picture at once, four bytes for each.
 */
function kindOf(canvas: OffscreenCanvas) {
  const { width, height } = canvas;
  const { data } = canvas.getContext("2d")!.getImageData(0, 0, width, height);
  return pageKindFromLines(lineInkShare(data, width, height));
}

function cutOut(canvas: OffscreenCanvas, area: Rect, viewport: PageViewport) {
  const toView = viewport.transform as unknown as Matrix;
  // All four corners are carried over, since the view may turn or flip the page and another corner
  // may then be the upper left one.
  const box = rectFromPoints(rectCorners(area).map((corner) => transformPoint(toView, corner)));
  const [x, y] = [Math.max(0, Math.floor(box.x1)), Math.max(0, Math.floor(box.y1))];
  const width = Math.min(canvas.width, Math.ceil(box.x2)) - x;
  const height = Math.min(canvas.height, Math.ceil(box.y2)) - y;
  // Has to come before the canvas is made: an area off the page gives a negative size. From 1200
  // to 1300 on a picture 1000 wide, `width` is 1000 - 1200 = -200, which is below the least.
  const isTooSmall = Math.min(rectWidth(area), rectHeight(area)) < LEAST_AREA || Math.min(width, height) < LEAST_PIXELS;
  if (isTooSmall || width * height > MOST_PIXELS) throw new Error("The area is too small or off the page.");
  const part = new OffscreenCanvas(width, height);
  const context = part.getContext("2d", { willReadFrequently: true });
  if (!context) throw new Error("there is no room for the picture of the area");
  context.drawImage(canvas, -x, -y);
  return { canvas: part, x, y };
}

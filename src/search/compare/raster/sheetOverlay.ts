import { isSameSheetSize } from "@app/model/sheets/sheetWays";
import { parseHexColour } from "@quorvel/core/geometry/colour";
import type { Matrix, PageGeometry, PageRotation, PageView, Point, Size } from "@quorvel/core/geometry/geometry";
import { composeMatrices, transformVector } from "@quorvel/core/geometry/matrix";
import { makePageView, pageSize, pageToViewMatrix, rotatedSize, viewToPageMatrix } from "@quorvel/core/geometry/page";
import { subtractPoints } from "@quorvel/core/geometry/point";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import { freePixels } from "@quorvel/viewer/rendering/picture-cache/freeCanvas";
import { compareRasters, type RasterAnswer } from "./compareRasters";
import type { ChangeRegion, PixelRgb, SheetDiffOptions } from "./diffSheets";
import { blankRaster, type Raster } from "./inkMasks";

/** The picture of a comparison. */
export interface SheetOverlay {
  /** The number of the pair of sheets, from 1. */
  readonly sheet: number;
  readonly canvas: HTMLCanvasElement;
  /** From its pixels to the page, which is the revised one if there is one. */
  readonly view: PageView;
  /** The revision was to be moved to where it fits, and fits nowhere within reach. */
  readonly isApart: boolean;
}

export interface ComparedSheets {
  readonly overlay: SheetOverlay;
  /** The largest first. */
  readonly regions: readonly ChangeRegion[];
  /** From places on the original to those on the revision; null where one of them is missing. */
  readonly toRevised: Matrix | null;
}

export interface ComparedPage {
  readonly document: Pick<PdfDocument, "geometry" | "render">;
  readonly page: PageIndex;
}

/** An original and its revision, of which one may be missing. */
export interface SheetSides {
  readonly before: ComparedPage | null;
  readonly after: ComparedPage | null;
  /** From points of the original to those of the revision, when the person has lined them up. */
  readonly lineUp: Matrix | null;
}

const MAX_ZOOM = 3;
const MAX_SIDE = 1800;
const MAX_SHIFT = 10;
/** What two issues of a sheet share at least, and where the revision was moved as far as it can be: it may belong further away. */
const LEAST_FIT = { within: 0.75, atTheLimit: 0.95 };
/** Points that are picked by hand aren't exact to the pixel. */
const LINED_UP: SheetDiffOptions = { tolerance: 2, regionCell: 32, regionMinPixels: 24 };

/** The zoom at which a sheet is compared. */
export function compareZoom(geometry: PageGeometry): number {
  const { width, height } = shownSize(geometry);
  return Math.min(MAX_ZOOM, MAX_SIDE / Math.max(1, width, height));
}

/** The move, turn and scale that lay two points of the original onto two of the revision; null when they lie too close. */
export function lineUpTransform(from: readonly [Point, Point], to: readonly [Point, Point]): Matrix | null {
  const [u, v] = [subtractPoints(from[1], from[0]), subtractPoints(to[1], to[0])];
  if (Math.hypot(u.x, u.y) < 1 || Math.hypot(v.x, v.y) < 1) return null;
  const square = u.x * u.x + u.y * u.y;
  const s = (v.x * u.x + v.y * u.y) / square;
  const c = (v.y * u.x - v.x * u.y) / square;
  const [start, end] = [from[0], to[0]];
  return [s, c, -c, s, end.x - (s * start.x - c * start.y), end.y - (c * start.x + s * start.y)];
}

/** From places on the original to those on the revision that cover each other when both sheets are shown alike. */
export function shownAlikeTransform(before: PageGeometry, after: PageGeometry): Matrix {
  const zoom = 1;
  const turned = turnedLike(before, after);
  const [beforeView, view] = [makePageView(turned, { zoom }), makePageView(after, { zoom })];
  return stretchedPlace(beforeView, shownSize(turned), view, shownSize(after));
}

/** The original as it is compared: when one of the two lies on its side, with all in its place on the page, it is turned back. */
function turnedLike(before: PageGeometry, after: PageGeometry): PageGeometry {
  const isSquare = isSameSheetSize(pageSize(before), rotatedSize(pageSize(before), 90));
  const isOnItsSide = (before.rotation - after.rotation) % 180 !== 0;
  const isTurned = isOnItsSide && !isSquare && isSameSheetSize(pageSize(before), pageSize(after));
  return isTurned ? { ...before, rotation: after.rotation } : before;
}

interface SheetPicture {
  readonly raster: Raster;
  readonly canvas: HTMLCanvasElement;
}

/** The whole page without markups. Whoever asks for it frees the canvas. */
async function renderSheetRaster(
  { document, page }: ComparedPage,
  rotation: PageRotation,
  zoom: number,
  signal?: AbortSignal,
): Promise<SheetPicture> {
  const whole = { page, zoom, rotation, region: null, devicePixelRatio: 1, role: "page" } as const;
  const { pixels, width, height } = await document.render({ ...whole, includeAnnotations: false }, signal);
  const context = newContext({ width, height });
  if ("data" in pixels) context.putImageData(pixels, 0, 0);
  else context.drawImage(pixels, 0, 0);
  freePixels(pixels);
  return { raster: readRaster(context), canvas: context.canvas };
}

/** The original as it lies on the revision. */
function drawLinedUp(
  original: HTMLCanvasElement,
  originalView: PageView,
  lineUp: Matrix,
  revisedView: PageView,
  size: Size,
): Raster {
  const context = newContext(size);
  fillWhite(context);
  context.setTransform(...composeMatrices(viewToPageMatrix(originalView), lineUp, pageToViewMatrix(revisedView)));
  context.drawImage(original, 0, 0);
  const raster = readRaster(context);
  freePixels(context.canvas);
  return raster;
}

/** Compares a pair of sheets. With `align` the revision is first moved to where it fits best. Null without any page. */
export async function buildSheetOverlay(
  sheet: number,
  { before, after, lineUp }: SheetSides,
  align: boolean,
  signal?: AbortSignal,
): Promise<ComparedSheets | null> {
  const shown = after ?? before;
  if (!shown) return null;
  const geometry = shown.document.geometry(shown.page);
  const zoom = compareZoom(geometry);
  const transform = before && after ? lineUp : null;
  const pictures: SheetPicture[] = [];
  const render = async (page: ComparedPage, { rotation }: PageGeometry, at: number) => {
    const picture = await renderSheetRaster(page, rotation, at, signal);
    pictures.push(picture);
    return picture;
  };
  try {
    const ownGeometry = before?.document.geometry(before.page);
    const beforeGeometry = ownGeometry && !transform ? turnedLike(ownGeometry, geometry) : ownGeometry;
    const beforeZoom = zoom * (beforeGeometry && after ? scaleBetween(beforeGeometry, geometry, transform) : 1);
    const [original, revised] = await Promise.all([
      before && render(before, beforeGeometry!, beforeZoom),
      after && render(after, geometry, zoom),
    ]);
    const beforeView = beforeGeometry && makePageView(beforeGeometry, { zoom: beforeZoom });

    const second = revised?.raster ?? blankRaster(original!.raster);
    const size = { width: second.width, height: second.height };
    const first = !original
      ? blankRaster(size)
      : beforeView && transform
        ? drawLinedUp(original.canvas, beforeView, transform, makePageView(geometry, { zoom }), size)
        : stretched(original, size);
    const isMoved = align && original !== null && revised !== null && !transform;
    const options = {
      ...(transform && LINED_UP),
      hatchRemoved: true,
      removed: themeColour("--compare-removed", "#c62828"),
      added: themeColour("--compare-added", "#1b8a4b"),
    };
    const answer = await compareRasters({ first, second, largestShift: isMoved ? MAX_SHIFT : 0, options }, signal);
    const { image, regions, shift } = answer;
    // The picture shows the revision where it was moved to.
    const view = makePageView(geometry, { zoom, offsetX: shift.dx, offsetY: shift.dy });
    const laidOver = original && beforeView && revised && stretchedPlace(beforeView, original.raster, view, size);
    const overlay = { sheet, canvas: onWhite(image), view, isApart: isMoved && !isFitting(answer) };
    return { overlay, regions, toRevised: transform ?? (laidOver || null) };
  } finally {
    for (const { canvas } of pictures) freePixels(canvas);
  }
}

function isFitting({ shift: { dx, dy }, fit }: RasterAnswer): boolean {
  const isAtTheLimit = Math.max(Math.abs(dx), Math.abs(dy)) === MAX_SHIFT;
  return fit >= (isAtTheLimit ? LEAST_FIT.atTheLimit : LEAST_FIT.within);
}

/** By how much the original is drawn larger, so that both come out about equally wide. */
function scaleBetween(before: PageGeometry, after: PageGeometry, lineUp: Matrix | null): number {
  if (!lineUp) return shownSize(after).width / Math.max(1, shownSize(before).width);
  const { x, y } = transformVector(lineUp, { x: 1, y: 0 });
  return Math.hypot(x, y);
}

function shownSize(geometry: PageGeometry): Size {
  return rotatedSize(pageSize(geometry), geometry.rotation);
}

/** From the original to the place on the revision that it is laid over. */
function stretchedPlace(beforeView: PageView, before: Size, view: PageView, size: Size): Matrix {
  const stretch: Matrix = [size.width / before.width, 0, 0, size.height / before.height, 0, 0];
  return composeMatrices(pageToViewMatrix(beforeView), stretch, viewToPageMatrix(view));
}

/** Sheets of another shape are made to cover each other; a pixel more or less is only rounding. */
function stretched({ raster, canvas }: SheetPicture, size: Size): Raster {
  if (Math.abs(raster.width - size.width) <= 1 && Math.abs(raster.height - size.height) <= 1) return raster;
  const context = newContext(size);
  fillWhite(context);
  context.drawImage(canvas, 0, 0, size.width, size.height);
  const drawn = readRaster(context);
  freePixels(context.canvas);
  return drawn;
}

function themeColour(variable: string, fallback: string): PixelRgb {
  const text = getComputedStyle(document.documentElement).getPropertyValue(variable).trim();
  const { r, g, b } = (parseHexColour(text) ?? parseHexColour(fallback))!;
  return [Math.round(r), Math.round(g), Math.round(b)];
}

function newContext({ width, height }: Size): CanvasRenderingContext2D {
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  const context = canvas.getContext("2d", { willReadFrequently: true });
  if (!context) throw new Error("The browser has no room for another picture.");
  return context;
}

function fillWhite(context: CanvasRenderingContext2D): void {
  context.fillStyle = "#ffffff";
  context.fillRect(0, 0, context.canvas.width, context.canvas.height);
}

function readRaster(context: CanvasRenderingContext2D): Raster {
  const { width, height } = context.canvas;
  return { width, height, data: context.getImageData(0, 0, width, height).data };
}

function onWhite({ width, height, data }: Raster): HTMLCanvasElement {
  const drawn = newContext({ width, height });
  drawn.putImageData(new ImageData(new Uint8ClampedArray(data), width, height), 0, 0);
  const context = newContext({ width, height });
  fillWhite(context);
  context.drawImage(drawn.canvas, 0, 0);
  freePixels(drawn.canvas);
  return context.canvas;
}

import type { DrawingItem, PathItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import { markupDrawingList } from "@quorvel/annotations/drawing/drawing-lists/markupDrawingList";
import { noteIconPlace } from "@quorvel/annotations/drawing/text-and-legends/textNote";
import { applyLabelFit } from "@quorvel/annotations/measuring/labels/placement/lineFit";
import { isCountMarker } from "@quorvel/annotations/model/data-records/countStyle";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import type { Colour, Matrix } from "@quorvel/core/geometry/geometry";
import { IDENTITY_MATRIX, multiplyMatrices } from "@quorvel/core/geometry/matrix";
import { makePageView, pageSize, pageToViewMatrix, rotatedSize } from "@quorvel/core/geometry/page";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { paintDrawingList } from "@quorvel/viewer/painting/paintDrawingList";
import { drawPagePicture, type PictureSource } from "@quorvel/viewer/painting/paintImage";
import type { Adapter } from "../../engine/adapter";
import type { OpenDrawing } from "../../engine/openDrawing";
import type { ThumbnailMeasures } from "../../engine/takeoffController";
import { textLineBars } from "./textLineBars";

/** In pixels of the picture: thinner lines can't be seen. */
const MIN_STROKE = 1.5;
/** CSS pixels: smaller letters are shown as bars. */
const MIN_TEXT = 6;
/** A note's icon in points of paper, its least size in CSS pixels, and that from which on its lines are drawn. */
const ICON = 24;
const MIN_ICON = 8;
const DETAILED_ICON = 16;
const DARK = 50;
const SLICE_MS = 8;

interface Thumbnail {
  readonly context: CanvasRenderingContext2D;
  readonly matrix: Matrix;
  /** Pixels of the picture for each page unit, and for each CSS pixel. */
  readonly zoom: number;
  readonly ratio: number;
  /** How many units of the page a point of paper is. */
  readonly point: number;
  readonly pictures: PictureSource;
}

/**
 * Draws the markups of a page over its picture; what can't be drawn is left out. The application answers while thousands are
 * drawn, and leaving the drawing ends it.
 */
export async function drawThumbnailMarkups(
  adapter: Adapter,
  open: OpenDrawing,
  page: PageIndex,
  canvas: HTMLCanvasElement,
  cssWidth: number,
  pictures: PictureSource,
): Promise<void> {
  const context = canvas.getContext("2d");
  if (!context) return;
  const geometry = open.backend.geometry(page);
  const { width } = rotatedSize(pageSize(geometry), geometry.rotation);
  const zoom = canvas.width / Math.max(1, width);
  const matrix = pageToViewMatrix(makePageView(geometry, { zoom }));
  const point = 1 / geometry.userUnit;
  const thumbnail: Thumbnail = { context, matrix, zoom, ratio: canvas.width / cssWidth, point, pictures };
  const pause = pauseEvery(SLICE_MS);
  const measures = attempt(() => open.mk?.takeoff.thumbnailOps(page, point)) ?? null;
  await pause();
  if (adapter.state.doc !== open) return;
  const shown = adapter.drawable(page).flatMap((markup) => adapter.displayed(markup) ?? []);
  await pause();
  // Looks of their own are asked for together: each time, the renderer goes through the whole page.
  for (const markup of shown) attempt(() => open.ownLooks?.pictureFor(markup, zoom, true));
  for (const markup of applyLabelFit(shown, measures?.placed ?? [])) {
    await pause();
    if (adapter.state.doc !== open) return;
    attempt(() => drawMarkup(thumbnail, open, markup, geometry.rotation));
  }
  if (measures) attempt(() => drawMeasures(thumbnail, canvas, measures));
}

function attempt<Result>(draw: () => Result): Result | undefined {
  try {
    return draw();
  } catch (error) {
    console.warn("A part of a thumbnail can't be drawn:", error);
    return undefined;
  }
}

function drawMarkup(
  { context, matrix, zoom, ratio, point, pictures }: Thumbnail,
  { ownLooks }: OpenDrawing,
  markup: Annotation,
  viewRotation: ReturnType<typeof makePageView>["rotation"],
): void {
  const iconUnits = Math.max(point, (MIN_ICON * ratio) / (ICON * zoom));
  const look = ownLooks?.pictureFor(markup, zoom, true);
  if (look === null) return; // it comes, and then the thumbnail is drawn again
  if (look) {
    const move =
      markup.type === "text"
        ? noteIconPlace(markup, look.rect, iconUnits, viewRotation)
        : (look.move ?? IDENTITY_MATRIX);
    drawPagePicture(
      context,
      look.image,
      look.rect,
      multiplyMatrices(move, matrix),
      markup.type === "highlight" ? {} : undefined,
    );
    return;
  }
  const isNote = markup.type === "text" && !isCountMarker(markup);
  const unitsPerPixel = isNote ? iconUnits : point;
  const items = markupDrawingList(markup, { unitsPerPixel, viewRotation });
  const iconPixels = (ICON * unitsPerPixel * zoom) / ratio;
  const drawn = isNote ? noteItems(items, iconPixels >= DETAILED_ICON, 1 / zoom) : items;
  paintDrawingList(context, withVisibleLines(drawn, zoom), matrix, pictures);
}

/** An icon that small needs a plain outline that stands out from its own colour. */
function noteItems(items: readonly DrawingItem[], isDetailed: boolean, width: number): DrawingItem[] {
  const fill = items.find((item): item is PathItem => item.kind === "path" && item.fill !== null)?.fill;
  return items.flatMap((item): DrawingItem[] => {
    if (item.kind !== "path" || !item.stroke) return [item];
    if (!item.fill && !isDetailed) return [];
    const colour = fill ? contrastOf(fill) : item.stroke.colour;
    return [{ ...item, stroke: { ...item.stroke, colour, width } }];
  });
}

function contrastOf({ r, g, b, a }: Colour): Colour {
  const isDark = 0.2126 * r + 0.7152 * g + 0.0722 * b < DARK;
  const mixed = (value: number) => Math.round(isDark ? value + (255 - value) * 0.45 : value * 0.65);
  return { r: mixed(r), g: mixed(g), b: mixed(b), a };
}

function withVisibleLines(items: readonly DrawingItem[], zoom: number): DrawingItem[] {
  const least = MIN_STROKE / zoom;
  return items.map((item) => {
    if (item.kind !== "path" || !item.stroke || item.stroke.width >= least) return item;
    return { ...item, stroke: { ...item.stroke, width: least } };
  });
}

function drawMeasures(
  { context, matrix, zoom, ratio, pictures }: Thumbnail,
  canvas: HTMLCanvasElement,
  { ops, labels, markers, numbers }: ThumbnailMeasures,
): void {
  const items = ops.flatMap((item): readonly DrawingItem[] => {
    if (item.kind !== "text" || (item.font.size * zoom) / ratio >= MIN_TEXT) return [item];
    const bars = item.isHaloCopy ? null : textLineBars(item);
    return bars ? [bars] : [];
  });
  paintDrawingList(context, withVisibleLines(items, zoom), matrix, pictures);
  Object.assign(canvas.dataset, { labels: String(labels), markers: String(markers), numbers: numbers.join(",") });
}

import { countMarkerDrawing } from "@quorvel/annotations/drawing/count-markers/countMarkerDrawing";
import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import { markupDrawingList } from "@quorvel/annotations/drawing/drawing-lists/markupDrawingList";
import { type CountMarker, countStyleOf, isCountMarker } from "@quorvel/annotations/model/data-records/countStyle";
import type { Annotation, MarkupPicture } from "@quorvel/annotations/model/markupRecord";
import { canBeDecoded } from "@quorvel/annotations/model/moves-and-reactions/stampPictures";
import { readXfdf } from "@quorvel/annotations/xfdf/documents";
import type { Colour, Matrix } from "@quorvel/core/geometry/geometry";
import { rectHeight, rectUnionAll, rectWidth } from "@quorvel/core/geometry/rect";
import { isPositive } from "@quorvel/measure/scales/scale";
import { paintDrawingList } from "@quorvel/viewer/painting/paintDrawingList";
import { uprightShape } from "../eraser-and-placing/rescaleMarkups";

/** In pixels of a screen with one for each CSS pixel. */
const MIN_STROKE = 1.5;
const MIN_HATCH_LINE = 1.25;
const MIN_HATCH_SPACING = 4;
const MARGIN = 3;
/** Of a count's symbol, in CSS pixels. */
const SYMBOL_SIZE = 18;
const MIN_OPACITY = 0.85;
const MIN_FILL_ALPHA = 0.5;
const MAX_RATIO = 3;
const MAX_HALVINGS = 8;
/** Below this size the thin lines of a picture fade. */
const STRONG_REDUCTION = 0.5;
const CONTRAST = 1.35;

/** The items with lines and fills that can be seen at so many pixels for each page unit. */
function minStrokeAtScale(items: readonly DrawingItem[], scale: number, ratio = 1): readonly DrawingItem[] {
  if (!isPositive(scale)) return items;
  const pixel = Math.max(1, ratio) / scale;
  return items.map((item): DrawingItem => {
    const opacity = Math.max(MIN_OPACITY, item.opacity);
    if (item.kind !== "path") return { ...item, opacity };
    const { stroke, fill, hatch } = item;
    return {
      ...item,
      opacity,
      fill: fill && fill.a > 0 ? { ...fill, a: Math.max(MIN_FILL_ALPHA, fill.a) } : fill,
      stroke: stroke && {
        ...stroke,
        width: Math.max(MIN_STROKE * pixel, stroke.width),
        colour: solid(stroke.colour),
        dashes: null,
      },
      ...(hatch && {
        hatch: {
          ...hatch,
          spacing: Math.max(MIN_HATCH_SPACING * pixel, hatch.spacing),
          width: Math.max(MIN_HATCH_LINE * pixel, hatch.width),
          colour: solid(hatch.colour),
        },
      }),
    };
  });
}

function solid(colour: Colour): Colour {
  return { ...colour, a: colour.a > 0 ? 1 : 0 };
}

function markupsIn(xfdf: string): readonly Annotation[] {
  try {
    return uprightShape(readXfdf(xfdf).annotations);
  } catch {
    return [];
  }
}

interface Square {
  readonly context: CanvasRenderingContext2D;
  readonly side: number;
  readonly margin: number;
  readonly ratio: number;
}

/** Makes the canvas an empty square of so many CSS pixels; null where nothing can be drawn. */
function emptySquare(canvas: HTMLCanvasElement, size: number): Square | null {
  const ratio = Math.min(MAX_RATIO, globalThis.devicePixelRatio || 1);
  const side = Math.round(size * ratio);
  canvas.width = side;
  canvas.height = side;
  const context = canvas.getContext("2d");
  return context && { context, side, margin: MARGIN * ratio, ratio };
}

/** Draws a saved tool's markups into a square; false when there is nothing to draw. */
export function drawToolThumbnail(xfdf: string, canvas: HTMLCanvasElement, size: number): boolean {
  const markups = markupsIn(xfdf);
  const square = markups.length > 0 ? emptySquare(canvas, size) : null;
  if (!square) return false;
  const { context, side, margin, ratio } = square;
  const [marker] = markups.every(isCountMarker) ? markups : [];
  if (marker) {
    paintDrawingList(context, symbolOf(marker), [ratio, 0, 0, -ratio, side / 2, side / 2]);
    return true;
  }
  const box = rectUnionAll(markups.map(({ rect }) => rect));
  const width = Math.max(1, rectWidth(box));
  const height = Math.max(1, rectHeight(box));
  const scale = (side - 2 * margin) / Math.max(width, height);
  const left = (side - width * scale) / 2;
  const top = (side - height * scale) / 2;
  const matrix: Matrix = [scale, 0, 0, -scale, left - box.x1 * scale, top + box.y2 * scale];
  try {
    const items = markups.flatMap((markup) => markupDrawingList(markup, { unitsPerPixel: 1 / scale }));
    paintDrawingList(context, minStrokeAtScale(items, scale, ratio), matrix);
    return true;
  } catch (error) {
    console.warn("The picture of a saved tool can't be drawn:", error);
    return false;
  }
}

/** One marker stands for all that were counted, without its label and without the white edge that parts it from a sheet. */
function symbolOf(marker: CountMarker): readonly DrawingItem[] {
  const { shape, rotation } = countStyleOf(marker);
  const style = { shape, rotation, size: SYMBOL_SIZE, label: "", numbered: false };
  return countMarkerDrawing({ x: 0, y: 0 }, marker.colour, style, 1).slice(1);
}

/** Draws the picture of a saved stamp into a square; false when it has none. */
export async function drawStampThumbnail(xfdf: string, canvas: HTMLCanvasElement, size: number): Promise<boolean> {
  const stamp = markupsIn(xfdf).find((markup) => markup.type === "stamp" && markup.image);
  const picture = stamp?.type === "stamp" && stamp.image ? await decoded(stamp.image) : null;
  const square = picture && emptySquare(canvas, size);
  if (!picture || !square) return false;
  const { context, side, margin } = square;
  const { naturalWidth, naturalHeight } = picture;
  const scale = (side - 2 * margin) / Math.max(naturalWidth, naturalHeight);
  const [width, height] = [naturalWidth * scale, naturalHeight * scale];
  context.imageSmoothingQuality = "high";
  const reduced = halved(picture, width, height);
  context.drawImage(reduced, (side - width) / 2, (side - height) / 2, width, height);
  if (scale < STRONG_REDUCTION) strengthen(context, side);
  return true;
}

/** Null for a picture without a size, and for one that is none. */
async function decoded(picture: MarkupPicture): Promise<HTMLImageElement | null> {
  if (!canBeDecoded(picture)) return null;
  const { mimeType, dataBase64 } = picture;
  const image = new Image();
  image.src = `data:${mimeType};base64,${dataBase64}`;
  try {
    await image.decode();
  } catch {
    return null;
  }
  return image.naturalWidth > 0 && image.naturalHeight > 0 ? image : null;
}

/** Browsers skip pixels when they shrink a picture by more than half at once. */
function halved(picture: HTMLImageElement, width: number, height: number): HTMLImageElement | HTMLCanvasElement {
  let current: HTMLImageElement | HTMLCanvasElement = picture;
  let [w, h] = [picture.naturalWidth, picture.naturalHeight];
  for (let step = 0; step < MAX_HALVINGS && w > 2 * width && h > 2 * height; step++) {
    [w, h] = [Math.max(1, Math.ceil(w / 2)), Math.max(1, Math.ceil(h / 2))];
    const half = document.createElement("canvas");
    half.width = w;
    half.height = h;
    const context = half.getContext("2d");
    if (!context) return current;
    context.imageSmoothingQuality = "high";
    context.drawImage(current, 0, 0, w, h);
    current = half;
  }
  return current;
}

/** Brings back the lines that turned pale. */
function strengthen(context: CanvasRenderingContext2D, side: number): void {
  try {
    const image = context.getImageData(0, 0, side, side);
    const { data } = image;
    for (let index = 0; index < data.length; index++) {
      const isAlpha = index % 4 === 3;
      data[index] = isAlpha ? data[index] * CONTRAST : 255 - (255 - data[index]) * CONTRAST;
    }
    context.putImageData(image, 0, 0);
  } catch {
    // The picture is paler, and there.
  }
}

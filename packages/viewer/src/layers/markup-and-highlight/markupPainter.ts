import type { DrawingItem, TextItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import type { DrawingListOptions } from "@quorvel/annotations/drawing/drawing-lists/markupDrawingList";
import { FREE_TEXT_LINE_HEIGHT } from "@quorvel/annotations/drawing/free-text-layout/size";
import { noteIconPlace } from "@quorvel/annotations/drawing/text-and-legends/textNote";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { IDENTITY_MATRIX, invertMatrix, matrixScale, multiplyMatrices } from "@quorvel/core/geometry/matrix";
import {
  inflateRect,
  rectContainsRect,
  rectHeight,
  rectsIntersect,
  rectWidth,
  transformRect,
} from "@quorvel/core/geometry/rect";
import type { BackdropPainter, CanvasContext } from "../../painting/canvas";
import { paintDrawingList } from "../../painting/paintDrawingList";
import { drawPagePicture, type PictureSource } from "../../painting/paintImage";
import type { PaintCull } from "../pageOverlays";
import type { DrawingLists } from "./drawingLists";
import type { MarkupPictures } from "./markupSource";

/** One paint of a canvas, or of a part of it. */
export interface Paint {
  readonly context: CanvasContext;
  readonly matrix: Matrix;
  readonly canvas: HTMLCanvasElement;
  readonly shown: Required<DrawingListOptions>;
  readonly backdrop: BackdropPainter | null;
  readonly cull: PaintCull | null;
  /** What is being painted, in page space. */
  readonly area: Rect;
}

/** In the canvas's pixels: strokes, line endings and symbols of a fixed size reach beyond a markup's rectangle. */
const REACH = 48;

/** Paints markups one by one, but for those that lie off what is being painted. */
export class MarkupPainter {
  /** How many were skipped because they lie off their canvas. */
  culled = 0;
  /** The markups' own looks. */
  pictures: MarkupPictures | null = null;

  constructor(
    private readonly lists: DrawingLists,
    private readonly images: PictureSource,
    private readonly reportError: (error: unknown) => void,
  ) {}

  paint(paint: Paint, markups: readonly Annotation[]): void {
    for (const markup of markups) {
      const beyond = textBeyondBox(markup);
      if (isOffCanvas(beyond > 0 ? inflateRect(markup.rect, beyond) : markup.rect, paint)) {
        this.culled++;
        continue;
      }
      try {
        this.#paintMarkup(paint, markup);
      } catch (error) {
        this.reportError(error); // one broken markup must not hide the others
      }
    }
  }

  #paintMarkup({ context, matrix, shown, backdrop }: Paint, markup: Annotation): void {
    const look = this.pictures?.(markup, matrixScale(matrix));
    if (look === null) return;
    if (look) {
      const blending = markup.type === "highlight" ? { backdrop } : undefined;
      const move =
        markup.type === "text"
          ? noteIconPlace(markup, look.rect, shown.unitsPerPixel, shown.viewRotation)
          : (look.move ?? IDENTITY_MATRIX);
      drawPagePicture(context, look.image, look.rect, multiplyMatrices(move, matrix), blending);
      return;
    }
    const items: readonly DrawingItem[] = this.lists.of(markup, shown);
    paintDrawingList(context, items, matrix, this.images, backdrop);
  }

  /** Texts far from the part that is being painted are left out. */
  paintOverlay({ context, matrix, backdrop, area }: Paint, overlay: readonly DrawingItem[]): void {
    const near = overlay.filter((item) => item.kind !== "text" || mayReach(item, area));
    paintDrawingList(context, near, matrix, this.images, backdrop);
  }
}

/** Roughly how far a free text may run out of a box that has too little room for it; its letters are half as wide as high. */
function textBeyondBox(markup: Annotation): number {
  if (markup.type !== "freetext") return 0;
  const { contents, rect, font } = markup;
  const lineLength = Math.max(1, (2 * Math.min(rectWidth(rect), rectHeight(rect))) / font.size);
  const lines = contents.length / lineLength + contents.split("\n").length;
  return Math.max(0, lines * FREE_TEXT_LINE_HEIGHT * font.size - rectHeight(rect));
}

/** No letter is wider than twice its size. */
function mayReach({ box, text, font }: TextItem, area: Rect): boolean {
  const reach = rectWidth(box) + rectHeight(box) + 2 * text.length * font.size;
  return rectsIntersect(inflateRect(box, reach), area);
}

export function wholeCanvas({ width, height }: HTMLCanvasElement): Rect {
  return { x1: 0, y1: 0, x2: width, y2: height };
}

/** The part of the page that these pixels show, with room for what reaches into it; everywhere when the matrix leads nowhere. */
export function pageArea(matrix: Matrix, pixels: Rect): Rect {
  const scale = matrixScale(matrix);
  if (scale > 0 && Number.isFinite(scale))
    return inflateRect(transformRect(invertMatrix(matrix), pixels), REACH / scale);
  const { POSITIVE_INFINITY: end } = Number;
  return { x1: -end, y1: -end, x2: end, y2: end };
}

/** Whether a markup paints nothing on the canvas, or on the part of it that is being painted. */
function isOffCanvas({ x1, y1, x2, y2 }: Rect, { matrix, area, cull }: Paint): boolean {
  const reach = Math.max(x2 - x1, y2 - y1) / 2;
  if (x1 - reach > area.x2 || x2 + reach < area.x1 || y1 - reach > area.y2 || y2 + reach < area.y1) return true;
  if (!cull?.isOutside) return false;
  const drawn = inflateRect(transformRect(matrix, { x1, y1, x2, y2 }), reach * matrixScale(matrix) + REACH);
  return rectContainsRect(cull.rect, drawn);
}

import type { ImageItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import type { MarkupPicture } from "@quorvel/annotations/model/markupRecord";
import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { multiplyMatrices } from "@quorvel/core/geometry/matrix";
import { clamp } from "@quorvel/core/geometry/numbers";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { type BackdropPainter, boxFrame, type CanvasContext, drawApart, paintBackdrop } from "./canvas";

export type PictureData = Pick<MarkupPicture, "mimeType" | "dataBase64">;

export interface PictureSource {
  /** Null for a picture that can't be drawn, or not yet. */
  get(picture: PictureData): CanvasImageSource | null;
}

export function paintImage(
  context: CanvasContext,
  item: ImageItem,
  matrix: Matrix,
  pictures: PictureSource | null | undefined,
): void {
  const picture = pictures?.get(item.image);
  if (!picture) return;
  context.globalAlpha = clamp(item.opacity, 0, 1);
  drawInBox(context, picture, item.box, item.rotation, matrix);
}

function drawInBox(
  context: CanvasContext,
  picture: CanvasImageSource,
  box: Rect,
  rotation: number,
  matrix: Matrix,
): void {
  const width = rectWidth(box);
  const height = rectHeight(box);
  context.setTransform(...multiplyMatrices(boxFrame(box, rotation), matrix));
  context.drawImage(picture, -width / 2, -height / 2, width, height);
}

/** Draws a picture into a rectangle of the page; with options it is blended with the backdrop like a highlighter. */
export function drawPagePicture(
  context: CanvasContext,
  picture: CanvasImageSource,
  rect: Rect,
  matrix: Matrix,
  options?: { readonly backdrop?: BackdropPainter | null },
): void {
  drawApart(context, () => {
    if (options?.backdrop) {
      paintBackdrop(context, options.backdrop, () => {
        context.setTransform(...matrix);
        context.beginPath();
        context.rect(rect.x1, rect.y1, rectWidth(rect), rectHeight(rect));
        context.clip();
      });
    }
    context.globalCompositeOperation = options ? "multiply" : "source-over";
    drawInBox(context, picture, rect, 0, matrix);
  });
}

interface LoadedImage {
  readonly image: HTMLImageElement;
  ready: boolean;
}

/** Decodes each picture of the markups once. */
export class DataImageCache implements PictureSource {
  /** By type and then by data: joining the two into one key would copy megabytes at every paint. */
  readonly #images = new Map<string, Map<string, LoadedImage>>();

  /** `onLoaded` is called for every picture that has become ready to draw. */
  constructor(private readonly onLoaded: () => void = () => {}) {}

  get({ mimeType, dataBase64 }: PictureData): HTMLImageElement | null {
    if (typeof Image === "undefined") return null;
    const ofType = this.#images.get(mimeType) ?? new Map<string, LoadedImage>();
    this.#images.set(mimeType, ofType);
    const known = ofType.get(dataBase64);
    if (known) return known.ready ? known.image : null;
    const loading: LoadedImage = { image: new Image(), ready: false };
    ofType.set(dataBase64, loading);
    loading.image.onload = () => {
      loading.ready = true;
      this.onLoaded();
    };
    loading.image.src = `data:${mimeType};base64,${dataBase64}`;
    return null;
  }
}

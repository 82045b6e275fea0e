import type { ImageItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import type { MarkupPicture } from "@quorvel/annotations/model/markupRecord";
import { base64ToBytes } from "@quorvel/core/bytes";
import { WorkQueue } from "@quorvel/core/events/workQueue";
import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { multiplyMatrices } from "@quorvel/core/geometry/matrix";
import { clamp } from "@quorvel/core/geometry/numbers";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { type BackdropPainter, boxFrame, type CanvasContext, drawApart, paintBackdrop } from "./canvas";

export type PictureData = Pick<MarkupPicture, "mimeType" | "dataBase64">;

export interface PictureSource {
  /** Null for a picture that can't be drawn, or not yet. */
  get(picture: PictureData): CanvasImageSource | null;
  /** Another drawing is shown from now on. */
  leaveDrawing?(): void;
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

/** Of pictures drawn in full. A file of some kilobytes can take a second to decode, and be decoded again at every paint. */
const MOST_PIXELS = 60_000_000;
const REDUCED_PIXELS = 2_000_000;

interface LoadedImage {
  /** Null until it can be drawn. */
  source: CanvasImageSource | null;
  /** 0 for one that isn't drawn in full. */
  pixels: number;
  /** Whether nothing has drawn it since its drawing was left. */
  isLeft: boolean;
}

/** Decodes each picture of the markups once. Where they are too many large ones, further ones are drawn less sharp. */
export class DataImageCache implements PictureSource {
  /** By type and then by data: joining the two into one key would copy megabytes at every paint. */
  readonly #images = new Map<string, Map<string, LoadedImage>>();
  #pixels = 0;
  /** One after the other: together they could take all memory. */
  readonly #reducing = new WorkQueue();

  /** `onLoaded` is called for every picture that has become ready to draw. */
  constructor(private readonly onLoaded: () => void = () => {}) {}

  get(picture: PictureData): CanvasImageSource | null {
    if (typeof Image === "undefined") return null;
    const { mimeType, dataBase64 } = picture;
    const ofType = this.#images.get(mimeType) ?? new Map<string, LoadedImage>();
    this.#images.set(mimeType, ofType);
    const known = ofType.get(dataBase64);
    if (known) {
      known.isLeft = false;
      return known.source;
    }
    const loading: LoadedImage = { source: null, pixels: 0, isLeft: false };
    ofType.set(dataBase64, loading);
    const image = new Image();
    const show = (source: CanvasImageSource) => {
      loading.source = source;
      this.onLoaded();
    };
    image.onload = () => {
      const pixels = image.naturalWidth * image.naturalHeight;
      if (this.#pixels + pixels > MOST_PIXELS) this.#dropLeft();
      if (ofType.get(dataBase64) !== loading) return; // dropped meanwhile, or just now
      if (pixels <= REDUCED_PIXELS || this.#pixels + pixels <= MOST_PIXELS) {
        this.#pixels += pixels;
        loading.pixels = pixels;
        show(image);
      } else {
        this.#reducing.run(() => reducedPicture(picture, image)).then(show, () => {});
      }
    };
    image.src = `data:${mimeType};base64,${dataBase64}`;
    return null;
  }

  /** The pictures stay for when their drawing comes back, as long as no others need the room. */
  leaveDrawing(): void {
    for (const ofType of this.#images.values()) for (const image of ofType.values()) image.isLeft = true;
  }

  #dropLeft(): void {
    for (const ofType of this.#images.values()) {
      for (const [data, { isLeft, pixels }] of ofType) {
        if (!isLeft) continue;
        ofType.delete(data);
        this.#pixels -= pixels;
      }
    }
  }
}

/** Decoded beside the page, which goes on meanwhile. */
function reducedPicture({ mimeType, dataBase64 }: PictureData, image: HTMLImageElement): Promise<ImageBitmap> {
  const { naturalWidth: width, naturalHeight: height } = image;
  const scale = Math.sqrt(REDUCED_PIXELS / (width * height));
  return createImageBitmap(new Blob([base64ToBytes(dataBase64)], { type: mimeType }), {
    resizeWidth: Math.max(1, Math.round(width * scale)),
    resizeHeight: Math.max(1, Math.round(height * scale)),
    resizeQuality: "medium",
  });
}

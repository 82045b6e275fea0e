import type { GreyPicture } from "@app/state/engine-access/operations/pagePictures";
import { luminance } from "@quorvel/core/geometry/colour";
import { rotatedSize } from "@quorvel/core/geometry/page";
import { rectWidth } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import { freePixels } from "@quorvel/viewer/rendering/picture-cache/freeCanvas";
import type { RenderResult } from "@quorvel/viewer/rendering/planning/renderRequest";
import type { OpenDrawing } from "../../engine/openDrawing";

const MAX_PIXEL_RATIO = 2;

type Canvas = HTMLCanvasElement | OffscreenCanvas;

/** Null where nothing can be drawn. */
function newContext(width: number, height: number): OffscreenCanvasRenderingContext2D | null {
  return typeof OffscreenCanvas === "undefined" ? null : new OffscreenCanvas(width, height).getContext("2d");
}

/** The picture on a canvas of its own; what the renderer drew on is given back. */
function copied({ pixels, width, height }: RenderResult): OffscreenCanvas | null {
  const context = newContext(width, height);
  if ("data" in pixels) context?.putImageData(pixels, 0, 0);
  else context?.drawImage(pixels, 0, 0);
  freePixels(pixels);
  return context?.canvas ?? null;
}

/** The whole page without its markups, as it is seen. */
export async function greyPicture(backend: PdfDocument, page: PageIndex, zoom: number): Promise<GreyPicture | null> {
  const { rotation, userUnit } = backend.geometry(page);
  const whole = { page, rotation, region: null, devicePixelRatio: 1, role: "page" } as const;
  const picture = await backend.render({ ...whole, zoom: zoom * userUnit });
  const { width, height } = picture;
  const colours = "data" in picture.pixels ? picture.pixels.data : pixelsOf(copied(picture));
  if (!colours) return null;
  const data = new Uint8Array(width * height);
  for (let index = 0; index < data.length; index++) {
    const first = 4 * index;
    const alpha = colours[first + 3];
    const grey = luminance(colours[first], colours[first + 1], colours[first + 2]);
    // The page is white where nothing is drawn.
    data[index] = Math.round((grey * alpha) / 255 + 255 - alpha);
  }
  return { width, height, data, colours };
}

function pixelsOf(canvas: OffscreenCanvas | null): Uint8ClampedArray | undefined {
  return canvas?.getContext("2d")?.getImageData(0, 0, canvas.width, canvas.height).data;
}

interface KeptPage {
  /** A thumbnail outlives its drawing, and must not hold it. */
  readonly open: WeakRef<OpenDrawing>;
  /** What else the picture was made from. */
  readonly from: readonly unknown[];
  readonly picture: OffscreenCanvas;
}

/** The page of each thumbnail, without markups: new markups are drawn over it. */
const keptPages = new WeakMap<HTMLCanvasElement, KeptPage>();

/** The page for a thumbnail so many CSS pixels wide; null where nothing can be drawn. */
export async function thumbnailPage(
  open: OpenDrawing,
  page: PageIndex,
  canvas: HTMLCanvasElement,
  width: number,
  { keep, reuse }: { readonly keep: boolean; readonly reuse: boolean },
): Promise<Canvas | null> {
  const { backend, drawing } = open;
  const geometry = backend.geometry(page);
  // Pages can move, be turned and have layers switched off while their thumbnail stays.
  const from = [drawing.pageIds[page], width, geometry.rotation, backend.optionalContentConfig];
  const kept = reuse ? keptPages.get(canvas) : undefined;
  if (kept?.open.deref() === open && kept.from.every((value, index) => value === from[index])) return kept.picture;
  const { cropBox, rotation } = geometry;
  const shown = rotatedSize({ width: rectWidth(cropBox), height: cropBox.y2 - cropBox.y1 }, rotation);
  const rendered = await backend.render({
    page,
    zoom: width / Math.max(1, shown.width),
    rotation,
    region: null,
    devicePixelRatio: Math.min(MAX_PIXEL_RATIO, globalThis.devicePixelRatio || 1),
    role: "page",
  });
  const picture = copied(rendered);
  if (keep && picture) keptPages.set(canvas, { open: new WeakRef(open), from, picture });
  return picture;
}

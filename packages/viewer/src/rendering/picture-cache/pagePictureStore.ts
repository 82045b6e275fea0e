import type { Size } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import type { RenderRequest } from "../planning/renderRequest";
import { remapPageMap } from "../remapPageMap";
import { freeCanvas } from "./freeCanvas";
import { pageDistance } from "./pageDistance";

export interface PagePicture {
  readonly canvas: HTMLCanvasElement;
  /** What the page was drawn for when the picture was taken. */
  readonly request: RenderRequest;
  readonly bytes: number;
}

export interface PagePictureStoreOptions {
  readonly maxBytes?: number;
  readonly createCanvas?: () => HTMLCanvasElement;
}

const DEFAULT_MAX_BYTES = 4 * 1_048_576;

/** In pixels, of a picture's longer side. */
const MAX_SIDE = 256;
/** How much smaller than the drawn page a picture is. */
const REDUCTION = 8;

/** Keeps one small picture of each page, to show at once while the page is drawn again. */
export class PagePictureStore {
  readonly maxBytes: number;
  readonly #pictures = new Map<number, PagePicture>();
  readonly #createCanvas: () => HTMLCanvasElement;
  #bytes = 0;

  constructor({ maxBytes = DEFAULT_MAX_BYTES, createCanvas = pageCanvas }: PagePictureStoreOptions = {}) {
    this.maxBytes = Math.max(maxBytes, 0);
    this.#createCanvas = createCanvas;
  }

  get bytes(): number {
    return this.#bytes;
  }

  /** The pages that have a picture, ascending. */
  get pages(): number[] {
    return [...this.#pictures.keys()].sort((a, b) => a - b);
  }

  get(page: number): PagePicture | null {
    return this.#pictures.get(page) ?? null;
  }

  has(page: number, rotation: number): boolean {
    return this.#pictures.get(page)?.request.rotation === rotation;
  }

  /**
   * Makes the picture of a page that was just drawn whole, `width` by `height` pixels large. False when there is one
   * already, or no room beside those of pages nearer to `focusPage`.
   */
  take(request: RenderRequest, source: CanvasImageSource, width: number, height: number, focusPage: number): boolean {
    const { page, rotation, region } = request;
    if (region || this.has(page, rotation)) return false;
    const size = smallSize(width, height);
    if (!size) return false;
    const bytes = size.width * size.height * 4;
    if (bytes > this.maxBytes) return false;
    this.delete(page);
    if (!this.#makeRoom(bytes, page, focusPage)) return false;
    const canvas = this.#createCanvas();
    if (!drawSmall(canvas, source, size)) {
      freeCanvas(canvas);
      return false;
    }
    this.#pictures.set(page, { canvas, request, bytes });
    this.#bytes += bytes;
    return true;
  }

  delete(page: number): void {
    const picture = this.#pictures.get(page);
    if (!picture) return;
    this.#pictures.delete(page);
    this.#bytes -= picture.bytes;
    freeCanvas(picture.canvas);
  }

  clear(): void {
    for (const page of this.pages) this.delete(page);
  }

  /** Follows pages to their new places and drops the pictures of those that are gone. */
  remap(newIndexOfOldPage: ReadonlyMap<number, number>): void {
    const { held, dropped } = remapPageMap(this.#pictures, newIndexOfOldPage);
    for (const page of dropped) this.delete(page);
    this.#pictures.clear();
    for (const [page, picture] of held) {
      this.#pictures.set(page, { ...picture, request: { ...picture.request, page } });
    }
  }

  /** Drops pictures of pages that are farther from the focus than `page`. */
  #makeRoom(bytes: number, page: number, focusPage: number): boolean {
    const distance = (other: number) => pageDistance(focusPage, other);
    const fits = () => this.#bytes + bytes <= this.maxBytes;
    for (const other of this.pages.sort((a, b) => distance(b) - distance(a))) {
      if (fits() || distance(other) <= distance(page)) break;
      this.delete(other);
    }
    return fits();
  }
}

function pageCanvas(): HTMLCanvasElement {
  const canvas = document.createElement("canvas");
  canvas.dataset.picture = "page";
  return canvas;
}

function smallSize(width: number, height: number): Size | null {
  const longer = Math.max(width, height);
  if (!Number.isFinite(longer) || !(Math.min(width, height) >= 1)) return null;
  const factor = Math.min(Math.ceil(longer / REDUCTION), MAX_SIDE) / longer;
  const side = (length: number) => clamp(Math.round(length * factor), 1, MAX_SIDE);
  return { width: side(width), height: side(height) };
}

function drawSmall(canvas: HTMLCanvasElement, source: CanvasImageSource, { width, height }: Size): boolean {
  try {
    canvas.width = width;
    canvas.height = height;
    // The picture lies in ordinary memory, not on the graphics card, where so many small canvases would be dear.
    const context = canvas.getContext("2d", { willReadFrequently: true });
    if (!context) return false;
    context.imageSmoothingEnabled = true;
    context.imageSmoothingQuality = "medium";
    context.drawImage(source, 0, 0, width, height);
    return true;
  } catch {
    return false; // a source that was freed meanwhile
  }
}

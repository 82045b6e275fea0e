import { freeCanvas } from "../../rendering/picture-cache/freeCanvas";
import { canvasOfBitmap } from "./bitmapCanvas";

/** In pixels. */
const STRIP_PIXELS = 1_000_000;

/**
 * A large picture cut into strips, which come into the page one by one. Where no graphics card helps, a browser copies
 * each canvas that is new on the page at once, and one of many megapixels would hold up scrolling.
 */
export class PictureStrips {
  readonly element = document.createElement("div");
  readonly #picture: HTMLCanvasElement;
  #nextRow = 0;

  constructor(picture: HTMLCanvasElement) {
    this.#picture = picture;
  }

  static suit({ width, height }: HTMLCanvasElement): boolean {
    return width * height > 2 * STRIP_PIXELS;
  }

  get isWhole(): boolean {
    return this.#nextRow >= this.#picture.height;
  }

  /** Fails when the picture was freed. */
  async addNext(): Promise<void> {
    const { width, height } = this.#picture;
    const row = this.#nextRow;
    const rows = Math.ceil(STRIP_PIXELS / width);
    this.#nextRow += rows;
    // One row more than its own: no gap shows between two strips when they are stretched.
    const bitmap = await createImageBitmap(this.#picture, 0, row, width, Math.min(rows + 1, height - row));
    const strip = canvasOfBitmap(bitmap);
    strip.style.cssText = `position:absolute;left:0;width:100%;top:${(row / height) * 100}%;height:${(strip.height / height) * 100}%`;
    this.element.append(strip);
  }

  free(): void {
    this.element.remove();
    for (const strip of this.element.querySelectorAll("canvas")) freeCanvas(strip);
  }
}

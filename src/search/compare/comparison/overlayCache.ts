import { freePixels } from "@quorvel/viewer/rendering/picture-cache/freeCanvas";
import type { ComparedSheets } from "../raster/sheetOverlay";

const MAX_ENTRIES = 3;
const MAX_PIXELS = 8_000_000;

/** The pictures of the sheets looked at last. */
export class OverlayCache {
  /** The one used last stands last. */
  readonly #entries = new Map<string, ComparedSheets>();

  get(key: string): ComparedSheets | null {
    const found = this.#entries.get(key);
    if (!found) return null;
    this.#entries.delete(key);
    this.#entries.set(key, found);
    return found;
  }

  /** Lets go of old pictures, but never of those of the sheet on show. */
  put(key: string, compared: ComparedSheets, shownSheet: number): void {
    this.#entries.delete(key);
    this.#entries.set(key, compared);
    for (const [old, { overlay }] of this.#entries) {
      if (this.#entries.size <= MAX_ENTRIES && this.#pixels() <= MAX_PIXELS) return;
      if (old !== key && overlay.sheet !== shownSheet) this.#drop(old);
    }
  }

  /** Forgets one sheet, or all. */
  clear(sheet?: number): void {
    for (const [key, { overlay }] of this.#entries) {
      if (sheet === undefined || overlay.sheet === sheet) this.#drop(key);
    }
  }

  #pixels(): number {
    let sum = 0;
    for (const { overlay } of this.#entries.values()) sum += overlay.canvas.width * overlay.canvas.height;
    return sum;
  }

  #drop(key: string): void {
    const { canvas } = this.#entries.get(key)!.overlay;
    this.#entries.delete(key);
    if (!canvas.isConnected) freePixels(canvas);
  }
}

import { freeCanvas } from "../../rendering/picture-cache/freeCanvas";

export interface CanvasPoolOptions {
  readonly maxCount?: number;
  readonly maxBytes?: number;
  readonly createCanvas?: () => HTMLCanvasElement;
}

/** Counts since the pool was made, and what it holds now. */
export interface CanvasPoolStats {
  readonly created: number;
  readonly reused: number;
  /** Of the reused ones, those that had the right size already. */
  readonly sameSize: number;
  readonly dropped: number;
  readonly held: number;
  readonly heldBytes: number;
}

const OWN_STYLES = ["transform", "transform-origin", "width", "height", "left", "top"] as const;

/** Keeps canvases for reuse: making one anew for every picture costs more than clearing it. */
export class CanvasPool {
  readonly #maxCount: number;
  readonly #maxBytes: number;
  readonly #createCanvas: () => HTMLCanvasElement;
  readonly #made = new WeakSet<HTMLCanvasElement>();
  #held: HTMLCanvasElement[] = [];
  readonly #counts = { created: 0, reused: 0, sameSize: 0, dropped: 0 };

  constructor(options: CanvasPoolOptions = {}) {
    this.#maxCount = options.maxCount ?? 16;
    this.#maxBytes = options.maxBytes ?? 48 * 1_048_576;
    this.#createCanvas = options.createCanvas ?? (() => document.createElement("canvas"));
  }

  get stats(): CanvasPoolStats {
    return { ...this.#counts, held: this.#held.length, heldBytes: this.#heldBytes };
  }

  owns(canvas: HTMLCanvasElement): boolean {
    return this.#made.has(canvas);
  }

  /** An empty canvas, or a clear one of the wanted size when there is one. */
  take(width = 0, height = 0): HTMLCanvasElement {
    if (this.#held.length === 0) {
      const canvas = this.#createCanvas();
      freeCanvas(canvas);
      this.#made.add(canvas);
      this.#counts.created++;
      return canvas;
    }
    const wantsSize = width > 0 && height > 0;
    const sized = wantsSize ? this.#held.find((canvas) => canvas.width === width && canvas.height === height) : null;
    const canvas = sized ?? this.#held.find((held) => byteSize(held) === 0) ?? this.#held[this.#held.length - 1];
    this.#held = this.#held.filter((held) => held !== canvas);
    this.#counts.reused++;
    if (!sized) freeCanvas(canvas);
    else if (clearCanvas(canvas)) this.#counts.sameSize++;
    return canvas;
  }

  /** Takes a canvas back. One that the pool didn't make is left alone. */
  give(canvas: HTMLCanvasElement): void {
    if (!this.owns(canvas) || this.#held.includes(canvas)) return;
    canvas.remove();
    for (const name of OWN_STYLES) canvas.style.removeProperty(name);
    if (this.#held.length >= this.#maxCount) {
      freeCanvas(canvas);
      this.#counts.dropped++;
      return;
    }
    if (this.#heldBytes + byteSize(canvas) > this.#maxBytes) freeCanvas(canvas);
    this.#held.push(canvas);
  }

  clear(): void {
    for (const canvas of this.#held) freeCanvas(canvas);
    this.#held = [];
  }

  get #heldBytes(): number {
    return this.#held.reduce((sum, canvas) => sum + byteSize(canvas), 0);
  }
}

function byteSize({ width, height }: HTMLCanvasElement): number {
  return width * height * 4;
}

function clearCanvas(canvas: HTMLCanvasElement): boolean {
  const context = canvas.getContext("2d");
  if (!context) {
    freeCanvas(canvas);
    return false;
  }
  context.resetTransform();
  context.globalAlpha = 1;
  context.globalCompositeOperation = "source-over";
  context.clearRect(0, 0, canvas.width, canvas.height);
  return true;
}

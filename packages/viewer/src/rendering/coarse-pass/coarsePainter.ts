import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { IDENTITY_MATRIX, matrixScale, multiplyMatrices } from "@quorvel/core/geometry/matrix";
import { rectFromCoords, rectsIntersect, transformRect } from "@quorvel/core/geometry/rect";
import type { RenderContext } from "../../document/renderer/rendererLibrary";

interface GraphicsState {
  /** From the content's space to page space. */
  matrix: Matrix;
  /** Canvas colours. */
  fill: string;
  stroke: string;
  lineWidth: number;
  isDashed: boolean;
  /** The boxes of the paths that clip, on the canvas: what lies wholly outside one isn't seen. */
  clips: readonly Rect[];
}

/** Content that clips again and again without restoring its state keeps the last of them. */
const MAX_CLIPS = 8;
const BLACK = "rgb(0 0 0)";
/** Stands for any pattern. */
const DASHES = [3, 2];
/**
 * In canvas pixels. Of a longer path, the browser may take many seconds to find out where it crosses itself, in which
 * nothing else happens.
 */
const LONGEST_PATH = 1_000_000;

/** Paints paths in flat colours. */
export class CoarsePainter {
  #state: GraphicsState = {
    matrix: IDENTITY_MATRIX,
    fill: BLACK,
    stroke: BLACK,
    lineWidth: 1,
    isDashed: false,
    clips: [],
  };
  readonly #saved: GraphicsState[] = [];
  #isPathOpen = false;
  /** By which rule the open path will clip what comes after it; null when it won't. */
  #clipRule: CanvasFillRule | null = null;
  /** Of the open path, in the content's units. */
  #left = 0;
  #bottom = 0;
  #right = 0;
  #top = 0;
  #length = 0;
  #x = 0;
  #y = 0;
  #isMatrixSet = false;
  /** A canvas pixel's side in the content's units. */
  #pixelSide = 1;
  /** Paths painted. */
  painted = 0;

  constructor(
    private readonly context: RenderContext,
    /** From page space to the canvas's pixels. */
    private readonly pageMatrix: Matrix,
    /** In pixels: a canvas draws nothing thinner. */
    private readonly thinnestLine = 1,
    /** Dashes take a canvas long. */
    private readonly drawsDashes = false,
    /** Exact clips take a canvas long, too. */
    private readonly drawsClips = false,
  ) {
    this.#applyColours();
  }

  /** How many states are saved. */
  get height(): number {
    return this.#saved.length;
  }

  save(): void {
    this.#saved.push({ ...this.#state });
    if (this.drawsClips) this.context.save();
  }

  /** Takes off saved states down to that many; the last one taken off holds from now on. */
  restoreTo(height: number): void {
    const state = this.#saved[height];
    if (!state) return;
    if (this.drawsClips) for (let saved = this.#saved.length; saved > height; saved--) this.context.restore();
    this.#saved.length = height;
    this.#state = state;
    this.#isMatrixSet = false;
    this.#applyColours();
  }

  transform(matrix: Matrix): void {
    this.#state.matrix = multiplyMatrices(matrix, this.#state.matrix);
    this.#isMatrixSet = false;
  }

  setLineWidth(width: number): void {
    this.#state.lineWidth = Math.abs(width);
  }

  setDashed(isDashed: boolean): void {
    this.#state.isDashed = isDashed;
  }

  setColour(use: "fill" | "stroke", colour: string): void {
    if (this.#state[use] === colour) return;
    this.#state[use] = colour;
    this.#applyColours();
  }

  moveTo(x: number, y: number): void {
    this.#openPath();
    this.#reach(x, y);
    this.#x = x;
    this.#y = y;
    this.context.moveTo(x, y);
  }

  lineTo(x: number, y: number): void {
    this.#openPath();
    this.#reach(x, y);
    this.#goTo(x, y);
    this.context.lineTo(x, y);
  }

  curveTo(x1: number, y1: number, x2: number, y2: number, x: number, y: number): void {
    this.#openPath();
    this.#reach(x1, y1);
    this.#reach(x2, y2);
    this.#reach(x, y);
    this.#goTo(x, y);
    this.context.bezierCurveTo(x1, y1, x2, y2, x, y);
  }

  rectangle(x: number, y: number, width: number, height: number): void {
    this.#openPath();
    this.#reach(x, y);
    this.#reach(x + width, y + height);
    this.#length += 2 * (Math.abs(width) + Math.abs(height));
    this.context.rect(x, y, width, height);
  }

  closeFigure(): void {
    if (this.#isPathOpen) this.context.closePath();
  }

  /** Paints the open path and ends it. */
  paint(fillRule: CanvasFillRule | null, isStroked: boolean): void {
    if (!this.#isPathOpen) return;
    const { clips } = this.#state;
    if (clips.length > 0) {
      const box = this.#pathBox();
      this.context.globalAlpha = clips.every((clip) => rectsIntersect(clip, box)) ? 1 : 0;
    }
    const isTangled = this.#length > LONGEST_PATH * this.#pixelSide;
    if (fillRule && !isTangled) this.context.fill(fillRule);
    if (isStroked) {
      const thinnest = this.thinnestLine * this.#pixelSide;
      if (this.drawsDashes) this.context.setLineDash(this.#state.isDashed ? DASHES : []);
      this.context.lineWidth = isTangled ? thinnest : Math.max(this.#state.lineWidth, thinnest);
      this.context.stroke();
    }
    if (clips.length > 0) this.context.globalAlpha = 1;
    this.painted++;
    this.endPath();
  }

  /** The open path clips all that is painted after it, until the state is restored. */
  clip(rule: CanvasFillRule): void {
    this.#clipRule = this.#isPathOpen ? rule : null;
  }

  endPath(): void {
    if (this.#clipRule && this.#isPathOpen) {
      this.#state.clips = [...this.#state.clips.slice(-MAX_CLIPS), this.#pathBox()];
      if (this.drawsClips) this.context.clip(this.#clipRule);
    }
    this.#clipRule = null;
    this.#isPathOpen = false;
  }

  #reach(x: number, y: number): void {
    if (x < this.#left) this.#left = x;
    if (x > this.#right) this.#right = x;
    if (y < this.#bottom) this.#bottom = y;
    if (y > this.#top) this.#top = y;
  }

  #goTo(x: number, y: number): void {
    this.#length += Math.abs(x - this.#x) + Math.abs(y - this.#y);
    this.#x = x;
    this.#y = y;
  }

  #pathBox(): Rect {
    const box = rectFromCoords(this.#left, this.#bottom, this.#right, this.#top);
    return transformRect(multiplyMatrices(this.#state.matrix, this.pageMatrix), box);
  }

  #openPath(): void {
    if (this.#isPathOpen) return;
    this.#isPathOpen = true;
    this.#left = this.#bottom = Number.POSITIVE_INFINITY;
    this.#right = this.#top = Number.NEGATIVE_INFINITY;
    this.#length = 0;
    if (!this.#isMatrixSet) {
      const matrix = multiplyMatrices(this.#state.matrix, this.pageMatrix);
      this.context.setTransform(...matrix);
      this.#pixelSide = 1 / (matrixScale(matrix) || 1);
      this.#isMatrixSet = true;
    }
    this.context.beginPath();
  }

  #applyColours(): void {
    this.context.fillStyle = this.#state.fill;
    this.context.strokeStyle = this.#state.stroke;
  }
}

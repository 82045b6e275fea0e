import { IDENTITY_MATRIX, type Matrix, matrixScale, multiplyMatrices } from "@quorvel/core/geometry";
import type { RenderContext } from "../../document/renderer";

interface GraphicsState {
  /** From the content's space to page space. */
  matrix: Matrix;
  /** Canvas colours. */
  fill: string;
  stroke: string;
  lineWidth: number;
}

const BLACK = "rgb(0 0 0)";

/** Paints paths in flat colours. */
export class CoarsePainter {
  #state: GraphicsState = { matrix: IDENTITY_MATRIX, fill: BLACK, stroke: BLACK, lineWidth: 1 };
  readonly #saved: GraphicsState[] = [];
  #isPathOpen = false;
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
  ) {
    this.#applyColours();
  }

  /** How many states are saved. */
  get height(): number {
    return this.#saved.length;
  }

  save(): void {
    this.#saved.push({ ...this.#state });
  }

  /** Takes off saved states down to that many; the last one taken off holds from now on. */
  restoreTo(height: number): void {
    const state = this.#saved[height];
    if (!state) return;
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

  setColour(use: "fill" | "stroke", colour: string): void {
    if (this.#state[use] === colour) return;
    this.#state[use] = colour;
    this.#applyColours();
  }

  moveTo(x: number, y: number): void {
    this.#openPath();
    this.context.moveTo(x, y);
  }

  lineTo(x: number, y: number): void {
    this.#openPath();
    this.context.lineTo(x, y);
  }

  curveTo(x1: number, y1: number, x2: number, y2: number, x: number, y: number): void {
    this.#openPath();
    this.context.bezierCurveTo(x1, y1, x2, y2, x, y);
  }

  rectangle(x: number, y: number, width: number, height: number): void {
    this.#openPath();
    this.context.rect(x, y, width, height);
  }

  closeFigure(): void {
    if (this.#isPathOpen) this.context.closePath();
  }

  /** Paints the open path and ends it. */
  paint(fillRule: CanvasFillRule | null, isStroked: boolean): void {
    if (!this.#isPathOpen) return;
    if (fillRule) this.context.fill(fillRule);
    if (isStroked) {
      this.context.lineWidth = Math.max(this.#state.lineWidth, this.thinnestLine * this.#pixelSide);
      this.context.stroke();
    }
    this.painted++;
    this.endPath();
  }

  endPath(): void {
    this.#isPathOpen = false;
  }

  #openPath(): void {
    if (this.#isPathOpen) return;
    this.#isPathOpen = true;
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

import type { Matrix } from "@quorvel/core/geometry/geometry";
import { IDENTITY_MATRIX, matrixScale } from "@quorvel/core/geometry/matrix";
import type { PathReceiver } from "@quorvel/tools/snapping/geometryCollector";
import { PATH_STEP } from "@quorvel/viewer/document/renderer/operations";
import type { RenderContext } from "@quorvel/viewer/document/renderer/rendererLibrary";
import { bodyInk, darknessOf, lineInk } from "./lineInk";
import { VisibleArea } from "./visibleArea";

/** Stands for a canvas on which a page's content is drawn, and gives each path that is painted to a builder. */
export class ContentPaths {
  lineWidth = 1;
  fillStyle = "";
  strokeStyle = "";
  /** 0 for what is clipped away as a whole. */
  globalAlpha = 1;
  #seen = VisibleArea.whole;
  readonly #savedSeen: VisibleArea[] = [];
  #hasDashes = false;
  #matrix: Matrix = IDENTITY_MATRIX;
  readonly #steps: number[] = [];
  /** Of the path that was painted and is still to be given: it may be both filled and stroked. Null for none. */
  #ink: number | null = null;
  #isDashed = false;

  /** Most paths are painted like the one before them. */
  #known = { colour: "", darkness: 1 };

  constructor(
    private readonly builder: PathReceiver,
    private readonly userUnit = 1,
  ) {}

  get context(): RenderContext {
    return this as unknown as RenderContext;
  }

  setTransform(...matrix: Matrix): void {
    this.finish();
    this.#matrix = matrix;
  }

  /** Only the clip is kept: whoever draws sets all else anew. */
  save(): void {
    this.#savedSeen.push(this.#seen);
  }

  restore(): void {
    this.finish();
    this.#seen = this.#savedSeen.pop() ?? this.#seen;
  }

  clip(rule: CanvasFillRule): void {
    this.finish();
    this.#seen = this.#seen.within(this.#steps, this.#matrix, rule === "evenodd");
  }

  setLineDash(dashes: readonly number[]): void {
    this.#hasDashes = dashes.length > 0;
  }

  beginPath(): void {
    this.finish();
    this.#steps.length = 0;
  }

  moveTo(x: number, y: number): void {
    this.#steps.push(PATH_STEP.move, x, y);
  }

  lineTo(x: number, y: number): void {
    this.#steps.push(PATH_STEP.line, x, y);
  }

  bezierCurveTo(x1: number, y1: number, x2: number, y2: number, x: number, y: number): void {
    this.#steps.push(PATH_STEP.curve, x1, y1, x2, y2, x, y);
  }

  rect(x: number, y: number, width: number, height: number): void {
    this.moveTo(x, y);
    this.lineTo(x + width, y);
    this.lineTo(x + width, y + height);
    this.lineTo(x, y + height);
    this.closePath();
  }

  closePath(): void {
    this.#steps.push(PATH_STEP.close);
  }

  fill(): void {
    this.#paint(bodyInk(this.#darknessOf(this.fillStyle)));
  }

  stroke(): void {
    const width = this.lineWidth * matrixScale(this.#matrix) * this.userUnit;
    this.#paint(lineInk(width, this.#darknessOf(this.strokeStyle)), this.#hasDashes);
  }

  /** Gives the last path; to be called when all is drawn. */
  finish(): void {
    if (this.#ink === null) return;
    const style = { stroked: true, filled: true, ink: this.#ink, dashed: this.#isDashed };
    this.#seen.draw(this.#steps, this.#matrix, this.builder, (matrix) => this.builder.beginPath(style, matrix));
    this.#ink = null;
  }

  #darknessOf(colour: string): number {
    if (colour !== this.#known.colour) this.#known = { colour, darkness: darkness(colour) };
    return this.#known.darkness;
  }

  #paint(ink: number, isDashed = false): void {
    if (this.globalAlpha === 0) return;
    this.#isDashed = isDashed && this.#ink === null;
    this.#ink = Math.max(ink, this.#ink ?? 0);
  }
}

/** Of a canvas colour such as `rgb(34 38 42)`. */
function darkness(colour: string): number {
  const [r = 0, g = 0, b = 0] = colour.match(/\d+/g)?.map(Number) ?? [];
  return darknessOf({ r, g, b });
}

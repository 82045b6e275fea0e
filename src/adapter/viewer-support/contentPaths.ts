/*
 * Collects the path calls of a page's drawing in a flat list of steps and hands each painted path
 * to a builder, without putting a pixel anywhere. `setTransform` replaces the matrix, the path
 * methods add steps, and `fill` or `stroke` gives both to the builder and empties the list.
 */
import { IDENTITY_MATRIX, type Matrix } from "@quorvel/core/geometry";
import type { PathBuilder } from "@quorvel/tools/snapping/geometryCollector";
import { replayPaths } from "@quorvel/tools/snapping/pathRecording";
import type { RenderContext } from "@quorvel/viewer/document/renderer";
import { PATH_STEP } from "@quorvel/viewer/document/renderer/operations";

/** Stands for a canvas on which a page's content is drawn, and gives each path that is painted to a builder. */
export function contentPaths(builder: PathBuilder): RenderContext {
  // `PathContext` has only some of a context's members, hence the cast by way of `unknown`.
  return new PathContext(builder) as unknown as RenderContext;
}

class PathContext {
  lineWidth = 1;
  fillStyle = "";
  strokeStyle = "";
  #matrix: Matrix = IDENTITY_MATRIX;
  readonly #steps: number[] = [];

  constructor(private readonly builder: PathBuilder) {}

  setTransform(...matrix: Matrix): void {
    this.#matrix = matrix;
  }

  beginPath(): void {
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
    this.#give();
  }

  stroke(): void {
    this.#give();
  }

  /** Once, also when a path is both filled and stroked. */
  #give(): void {
    // After a fill the list is empty, so a stroke that follows gives nothing.
    if (this.#steps.length === 0) return;
    // Both flags are set, because at the time of a fill a later stroke isn't known yet.
    this.builder.beginPath({ stroked: true, filled: true }, this.#matrix);
    replayPaths(this.#steps, this.builder);
    this.builder.endPath();
    this.#steps.length = 0;
  }
}

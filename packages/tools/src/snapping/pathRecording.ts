import type { Matrix } from "@quorvel/core/geometry/geometry";
import { PATH_STEP } from "@quorvel/viewer/document/renderer/operations";
import type { PaintStyle, PathReceiver } from "./geometryCollector";

/** How many numbers travel together: few enough for the other thread to keep up with the reading. */
const CHUNK = 4096;

/** The first number of each recorded call; its arguments follow. Steps are written as in the renderer's own paths. */
const CALL = { ...PATH_STEP, begin: -1, end: -2 } as const;
const LONGEST_CALL = 11;

/** Writes paths down as plain numbers, which cross to another thread quickly; `replayPaths` builds from them there. */
export class PathRecorder implements PathReceiver {
  private numbers = new Float64Array(CHUNK);
  private used = 0;

  constructor(private readonly send: (numbers: Float64Array<ArrayBuffer>) => void) {}

  beginPath(style: PaintStyle, matrix: Matrix): void {
    const { stroked, filled, strokeAlpha = 1, fillAlpha = 1, ink = 0, dashed = false } = style;
    this.start(CALL.begin);
    this.addPoint(stroked ? strokeAlpha : 0, filled ? fillAlpha : 0);
    this.addPoint(ink, dashed ? 1 : 0);
    for (const number of matrix) this.numbers[this.used++] = number;
  }

  moveTo(x: number, y: number): void {
    this.start(CALL.move);
    this.addPoint(x, y);
  }

  lineTo(x: number, y: number): void {
    this.start(CALL.line);
    this.addPoint(x, y);
  }

  curveTo(x1: number, y1: number, x2: number, y2: number, x3: number, y3: number): void {
    this.start(CALL.curve);
    this.addPoint(x1, y1);
    this.addPoint(x2, y2);
    this.addPoint(x3, y3);
  }

  quadTo(x1: number, y1: number, x2: number, y2: number): void {
    this.start(CALL.quadratic);
    this.addPoint(x1, y1);
    this.addPoint(x2, y2);
  }

  closePath(): void {
    this.start(CALL.close);
  }

  endPath(): void {
    this.start(CALL.end);
  }

  /** Sends what is still held back. */
  flush(): void {
    this.send(this.numbers.subarray(0, this.used));
    this.numbers = new Float64Array(CHUNK);
    this.used = 0;
  }

  private start(call: number): void {
    if (this.used + LONGEST_CALL > CHUNK) this.flush();
    this.numbers[this.used++] = call;
  }

  private addPoint(x: number, y: number): void {
    this.numbers[this.used++] = x;
    this.numbers[this.used++] = y;
  }
}

/** Gives a builder what was recorded, or the steps of a single path of the renderer. Stops at a code it doesn't know. */
export function replayPaths(numbers: ArrayLike<number>, builder: PathReceiver): void {
  let at = 0;
  const next = () => numbers[at++];
  while (at < numbers.length) {
    switch (next()) {
      case CALL.begin: {
        const [strokeAlpha, fillAlpha, ink, dashed] = [next(), next(), next(), next() === 1];
        const style = { stroked: true, filled: true, strokeAlpha, fillAlpha, ink, dashed };
        builder.beginPath(style, [next(), next(), next(), next(), next(), next()]);
        break;
      }
      case CALL.move:
        builder.moveTo(next(), next());
        break;
      case CALL.line:
        builder.lineTo(next(), next());
        break;
      case CALL.curve:
        builder.curveTo(next(), next(), next(), next(), next(), next());
        break;
      case CALL.quadratic:
        builder.quadTo(next(), next(), next(), next());
        break;
      case CALL.close:
        builder.closePath();
        break;
      case CALL.end:
        builder.endPath();
        break;
      default:
        return;
    }
  }
}

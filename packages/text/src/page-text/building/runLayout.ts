import type { Point } from "@quorvel/core/geometry/geometry";
import { normaliseDegrees, radToDeg } from "@quorvel/core/geometry/numbers";
import { addPoints, dotProduct, scalePoint, subtractPoints, unitVector } from "@quorvel/core/geometry/point";
import { type FontMetrics, fontMetricsOf, type TextRun } from "@quorvel/viewer/document/textRun";
import { directionsOf, type RunKind } from "./runDirections";

/** Widths in em of an average sans serif type, for characters whose own advance isn't known. */
const WEIGHTS: readonly (readonly [characters: RegExp, weight: number])[] = [
  [/[ \u00a0]/, 0.28],
  [/[iljI.,:;'!|`]/, 0.25],
  [/[ftr()[\]{}/\\"-]/, 0.35],
  [/[mwMW@]/, 0.85],
  [/[0-9]/, 0.56],
  [/[A-Z]/, 0.68],
  [/\p{ASCII}/u, 0.53],
  [/[\u2e80-\u9fff\uac00-\ud7af\uff00-\uff60]/, 1],
  [/[\u0300-\u036f]/, 0],
];

const OTHER_WEIGHT = 0.56;

/** A run with a box for each of its characters. */
export interface RunLayout {
  readonly text: string;
  /** Place of its first unit in all runs' texts joined. */
  readonly glyphBase: number;
  /** For each unit where its box begins and ends, in page units from the origin along `dir`. */
  readonly spans: Float64Array;
  /** From the line on which the run was placed to the edges of the boxes. */
  readonly bottom: Point;
  readonly top: Point;
  /** For each unit 1 when it runs from right to left. */
  readonly rtlChars: Uint8Array;
  /** Unit vector from the run's start to its end on the page. */
  readonly dir: Point;
  /** Of `dir`, in degrees. */
  readonly angle: number;
  readonly origin: Point;
  readonly end: Point;
  readonly height: number;
  /** Of its characters, in page units. */
  readonly meanAdvance: number;
  readonly isBlank: boolean;
  /** How far below it the file goes on where it ends a line there; null within a line. */
  readonly lineStep: number | null;
  readonly rtl: boolean;
  readonly kind: RunKind;
}

/** A run with its place measured along and across the direction of its group. */
export interface PlacedRun {
  readonly run: RunLayout;
  /** Across; larger is higher. */
  readonly base: number;
  readonly lo: number;
  readonly hi: number;
}

const DEFAULT_METRICS: FontMetrics = { ascent: 0.8, descent: -0.2 };

/** Null for a run without text or without a place on the page. `next` is the run that the file draws after it. */
export function layoutRun(run: TextRun, glyphBase: number, next?: TextRun): RunLayout | null {
  const { text, matrix, width, height } = run;
  const [a, b, c, d, e, f] = matrix;
  const isVertical = run.direction === "ttb";
  const along: Point = isVertical ? { x: -c, y: -d } : { x: a, y: b };
  const up: Point = isVertical ? { x: a, y: b } : { x: c, y: d };
  const unitLength = Math.hypot(along.x, along.y);
  const unitHeight = Math.hypot(up.x, up.y);
  const isPlaced = [unitLength, unitHeight, width, height, e, f].every(Number.isFinite);
  if (text === "" || !isPlaced || unitLength === 0 || unitHeight === 0) return null;

  const characters = [...text];
  const { shown, rightToLeft, kind } = directionsOf(run, characters);
  const length = Math.max(0, width);
  const [bottom, top] = extentAcross(run).map((share) => scalePoint(up, (share * Math.max(0, height)) / unitHeight));
  const advances = advanceWeights(run, characters);
  const total = advances.reduce((sum, advance) => sum + advance, 0);
  const spans = new Float64Array(text.length * 2);
  const rtlChars = new Uint8Array(text.length);
  const unitStarts = startsOf(characters);
  let before = 0;
  for (const index of shown) {
    const start = (before / total) * length;
    before += advances[index];
    const end = (before / total) * length;
    const firstUnit = unitStarts[index];
    for (let unit = firstUnit; unit < firstUnit + characters[index].length; unit++) {
      spans[unit * 2] = start;
      spans[unit * 2 + 1] = end;
      rtlChars[unit] = rightToLeft[index] ? 1 : 0;
    }
  }

  const origin: Point = { x: e, y: f };
  const dir = unitVector(along);
  return {
    text,
    glyphBase,
    spans,
    bottom,
    top,
    rtlChars,
    dir,
    angle: normaliseDegrees(radToDeg(Math.atan2(dir.y, dir.x))),
    origin,
    end: addPoints(origin, scalePoint(dir, length)),
    height,
    meanAdvance: length / characters.length,
    isBlank: text.trim() === "",
    lineStep: run.endOfLine ? stepTo(next, origin, scalePoint(up, 1 / unitHeight)) : null,
    rtl: run.direction === "rtl",
    kind,
  };
}

function stepTo(next: TextRun | undefined, origin: Point, up: Point): number {
  if (!next) return Number.POSITIVE_INFINITY;
  return dotProduct(subtractPoints(origin, { x: next.matrix[4], y: next.matrix[5] }), up);
}

/** Writes the boxes of a run's units, the first as the box at `index`. */
export function writeBoxes({ origin, dir, spans, bottom, top }: RunLayout, quads: Float64Array, index: number): void {
  let place = index * 8;
  for (let span = 0; span < spans.length; span += 2) {
    const startX = origin.x + dir.x * spans[span];
    const startY = origin.y + dir.y * spans[span];
    const endX = origin.x + dir.x * spans[span + 1];
    const endY = origin.y + dir.y * spans[span + 1];
    quads[place++] = startX + bottom.x;
    quads[place++] = startY + bottom.y;
    quads[place++] = endX + bottom.x;
    quads[place++] = endY + bottom.y;
    quads[place++] = endX + top.x;
    quads[place++] = endY + top.y;
    quads[place++] = startX + top.x;
    quads[place++] = startY + top.y;
  }
}

/** Where the boxes end across the text, in heights from the line on which the run was placed. */
function extentAcross({ direction, ascent, descent }: TextRun): [bottom: number, top: number] {
  if (direction === "ttb") return [-0.5, 0.5];
  const metrics = fontMetricsOf(ascent, descent) ?? DEFAULT_METRICS;
  return [metrics.descent, metrics.ascent];
}

function advanceWeights({ advances }: TextRun, characters: readonly string[]): readonly number[] {
  const isUsable =
    advances?.length === characters.length &&
    advances.every((advance) => Number.isFinite(advance) && advance >= 0) &&
    advances.some((advance) => advance > 0);
  const weights = isUsable ? advances : characters.map(defaultAdvanceWeight);
  return weights.some((weight) => weight > 0) ? weights : characters.map(() => 1);
}

function startsOf(characters: readonly string[]): number[] {
  let start = 0;
  return characters.map((character) => {
    start += character.length;
    return start - character.length;
  });
}

function defaultAdvanceWeight(character: string): number {
  return WEIGHTS.find(([characters]) => characters.test(character))?.[1] ?? OTHER_WEIGHT;
}

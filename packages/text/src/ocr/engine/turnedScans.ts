/** Finds out whether a scan lies on its side or upside down: the engine finds text there too, but misreads it. */

import type { Point, Size } from "@quorvel/core/geometry/geometry";
import { clamp, degToRad } from "@quorvel/core/geometry/numbers";
import { rotatePoint } from "@quorvel/core/geometry/point";
import type { RecognisedBlock, RecognisedWord } from "../recognisedText";

/** From which confidence on a word is taken for what it says. */
const SURE = 70;

/** Lines and letters that lie on their side look like single signs to the engine, and it is sure of them. */
export function isMoreThanOneSign(text: string): boolean {
  return /[\p{L}\p{N}].*[\p{L}\p{N}]/u.test(text);
}

function wordsOf(blocks: readonly RecognisedBlock[]): RecognisedWord[] {
  const lines = blocks.flatMap(({ paragraphs }) => paragraphs.flatMap((paragraph) => paragraph.lines));
  return lines.flatMap(({ words }) => words).filter(({ text }) => isMoreThanOneSign(text));
}

export function sureWords(blocks: readonly RecognisedBlock[]): number {
  return wordsOf(blocks).filter(({ confidence }) => confidence >= SURE).length;
}

/** In pixels, of the part of a scan by which the ways to turn it are compared. */
const SAMPLE_SIDE = 1500;
const LEAST_WORDS = 3;
/** So many times the words that are sure as it lies. */
const PLAINLY_MORE = 1.5;

export interface TurnedPicture {
  readonly canvas: OffscreenCanvas;
  /** By which it was turned, clockwise. */
  readonly quarters: number;
  /** From a pixel of it to the picture as it was. */
  readonly back: (pixel: Point) => Point;
}

/** Null for a scan that lies right, by what was read of it, or where that isn't plain. */
export async function turnUpright(
  canvas: OffscreenCanvas,
  blocks: readonly RecognisedBlock[],
  read: (sample: OffscreenCanvas) => Promise<readonly RecognisedBlock[]>,
): Promise<TurnedPicture | null> {
  const words = wordsOf(blocks);
  if (words.length === 0 || 2 * sureWords(blocks) > words.length) return null;
  const size = { width: Math.min(SAMPLE_SIDE, canvas.width), height: Math.min(SAMPLE_SIDE, canvas.height) };
  const centre = sampleCentre(words, canvas, size);
  const counts: number[] = [];
  for (const quarters of [0, 1, 2, 3]) {
    const sample = turnedPicture(canvas, quarters, centre, size).canvas;
    counts.push(sureWords(await read(sample)));
    sample.width = sample.height = 1; // frees its pixels at once
  }
  const most = Math.max(...counts);
  if (most < LEAST_WORDS || most <= PLAINLY_MORE * counts[0]!) return null;
  return wholeTurned(canvas, counts.indexOf(most));
}

export function wholeTurned(canvas: OffscreenCanvas, quarters: number): TurnedPicture {
  return turnedPicture(canvas, quarters, { x: canvas.width / 2, y: canvas.height / 2 }, canvas);
}

/** The middle of the part where most words are. */
function sampleCentre(words: readonly RecognisedWord[], picture: Size, { width, height }: Size): Point {
  const parts = new Map<string, { count: number; x: number; y: number }>();
  for (const { bbox } of words) {
    const [column, row] = [(bbox.x0 + bbox.x1) / 2 / width, (bbox.y0 + bbox.y1) / 2 / height].map(Math.floor);
    const part = parts.get(`${column},${row}`) ?? { count: 0, x: (column! + 0.5) * width, y: (row! + 0.5) * height };
    parts.set(`${column},${row}`, { ...part, count: part.count + 1 });
  }
  const fullest = [...parts.values()].reduce((best, part) => (part.count > best.count ? part : best));
  return {
    x: clamp(fullest.x, width / 2, picture.width - width / 2),
    y: clamp(fullest.y, height / 2, picture.height - height / 2),
  };
}

/** A part of a picture, turned clockwise by quarters. */
function turnedPicture(
  canvas: OffscreenCanvas,
  quarters: number,
  centre: Point,
  { width, height }: Size,
): TurnedPicture {
  const turned = quarters % 2 === 0 ? new OffscreenCanvas(width, height) : new OffscreenCanvas(height, width);
  const context = turned.getContext("2d", { willReadFrequently: true });
  if (!context) throw new Error("there is no room for the picture of the page");
  const middle = { x: turned.width / 2, y: turned.height / 2 };
  const angle = degToRad(90 * quarters);
  context.translate(middle.x, middle.y);
  context.rotate(angle);
  context.drawImage(canvas, -centre.x, -centre.y);
  const back = ({ x, y }: Point): Point => {
    const from = rotatePoint({ x: x - middle.x, y: y - middle.y }, -angle);
    return { x: from.x + centre.x, y: from.y + centre.y };
  };
  return { canvas: turned, quarters, back };
}

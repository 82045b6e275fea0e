/** Cuts the picture of a word between its letters. */

import type { Size } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import { moveRect, rectArea } from "@quorvel/core/geometry/rect";
import { inkComponents, inkMapOf, inkPerColumn, inkWidth } from "../inkMap";
import { extentOf, type PixelMap } from "../pixelMaps";
import { clipBox, isEmptyBox, type PixelBox, type ScanPixels } from "../scanPixels";

const MOST_LETTERS = 64;
const MOST_SPLIT_PIXELS = 1_000_000;
const MOST_LETTER_PIXELS = 4_000_000;

/** How far each character takes a line on, in thousandths of the size: the widths of Times. */
const LETTER_WIDTHS = new Map(
  [
    "A722 B667 C667 D722 E611 F556 G722 H722 I333 J389 K722 L611 M889 N722 O722 P556 Q722 R667 S556 T611 U722 V722 W944",
    "X722 Y722 Z611 &778 a444 b500 c444 d500 e444 f333 g500 h500 i278 j278 k500 l278 m778 n500 o500 p500 q500 r333 s389",
    "t278 u500 v500 w722 x500 y500 z444 0500 1500 2500 3500 4500 5500 6500 7500 8500 9500",
  ]
    .join(" ")
    .split(" ")
    .map((entry) => [entry[0]!, Number(entry.slice(1))]),
);
const OTHER_WIDTH = 600;

/** Cuts where there is least ink near the places where the letters' usual widths put the gaps. Null where that fails. */
export function splitWordByWidths(
  pixels: ScanPixels,
  box: PixelBox,
  cut: number,
  letters: number,
  text: string,
): PixelBox[] | null {
  if (!isWholeBoxInside(box, pixels) || !isLetterCount(letters)) return null;
  const characters = [...text];
  const widths = Array.from(
    { length: letters },
    (_, index) => LETTER_WIDTHS.get(characters[index] ?? "") ?? OTHER_WIDTH,
  );
  const total = widths.reduce((sum, width) => sum + width, 0);
  const map = inkMapOf(pixels, box, cut);
  const counts = inkPerColumn(map);
  const reach = map.width / letters / 2;
  const edges = [0];
  let before = 0;
  for (const width of widths.slice(0, -1)) {
    before += width;
    const expected = (map.width * before) / total;
    const first = Math.max(1, Math.ceil(expected - reach));
    const edge = emptiestColumn(counts, first, Math.min(map.width - 2, Math.floor(expected + reach)), expected);
    if (edge === null || edge <= edges.at(-1)!) return null;
    edges.push(edge);
  }
  const boxes = letterBoxes(map, edges, box);
  const isWideEnough = (letter: PixelBox, index: number) =>
    letter.x2 - letter.x1 >= (map.width * widths[index]!) / total / 3;
  return boxes?.every(isWideEnough) ? boxes : null;
}

/** As `splitWordByWidths`, for letters that are all as wide. */
export function splitWordEvenly(pixels: ScanPixels, box: PixelBox, cut: number, letters: number): PixelBox[] | null {
  if (!isWholeBoxInside(box, pixels) || !isLetterCount(letters) || box.x2 - box.x1 < 2 * letters) return null;
  const map = inkMapOf(pixels, box, cut);
  const counts = inkPerColumn(map);
  const reach = Math.max(1, Math.floor(map.width / letters / 3));
  const edges = [0];
  for (let letter = 1; letter < letters; letter++) {
    const expected = Math.round((map.width * letter) / letters);
    const first = Math.max(edges.at(-1)! + 1, expected - reach);
    const edge = emptiestColumn(counts, first, Math.min(map.width - 1, expected + reach), expected);
    if (edge === null) return null;
    edges.push(edge);
  }
  return letterBoxes(map, edges, box);
}

function isLetterCount(letters: number): boolean {
  return Number.isInteger(letters) && letters >= 1 && letters <= MOST_LETTERS;
}

function isWholeBoxInside(box: PixelBox, { width, height }: Size): boolean {
  const { x1, y1, x2, y2 } = box;
  const isInside = x1 >= 0 && y1 >= 0 && x2 <= width && y2 <= height;
  return [x1, y1, x2, y2].every(Number.isInteger) && isInside && !isEmptyBox(box) && rectArea(box) <= MOST_SPLIT_PIXELS;
}

/** Of columns with as little ink the one nearest to where it is expected. */
function emptiestColumn(counts: Uint32Array, first: number, last: number, expected: number): number | null {
  let best: number | null = null;
  for (let x = first; x <= last; x++) {
    const isNearer = best === null || Math.abs(x - expected) < Math.abs(best - expected);
    if (best === null || counts[x]! < counts[best]! || (counts[x] === counts[best] && isNearer)) best = x;
  }
  return best;
}

/** The ink from each edge to the next, as boxes of the picture; null when there is none between two. */
function letterBoxes(map: PixelMap, edges: readonly number[], word: PixelBox): PixelBox[] | null {
  const boxes: PixelBox[] = [];
  for (const [index, edge] of edges.entries()) {
    const letter = extentOf(map, edge, edges[index + 1]);
    if (!letter) return null;
    boxes.push(moveRect(letter, word.x1, word.y1));
  }
  return boxes;
}

export interface IsolatedLetter {
  readonly box: PixelBox;
  /** For each pixel of the box, whether it belongs to a neighbour's ink or its soft edge. */
  readonly dropped: Uint8Array;
}

/** Tells a letter from pieces of its neighbours at the sides of its box. Null without ink. */
export function isolateLetter(pixels: ScanPixels, box: PixelBox, cut: number): IsolatedLetter | null {
  const area = clipBox(box, pixels);
  if (isEmptyBox(area) || rectArea(area) > MOST_LETTER_PIXELS) return null;
  const map = inkMapOf(pixels, area, cut);
  const { labels, components } = inkComponents(map);
  if (components.length === 0) return null;
  const main = components.reduce((largest, component) => (component.pixels > largest.pixels ? component : largest));
  const foreign = new Set(
    components
      .filter(({ box: { x1, x2 } }) => {
        const isBeside = x2 <= main.box.x1 || x1 >= main.box.x2;
        return isBeside && (x1 === 0 || x2 === map.width);
      })
      .map(({ id }) => id),
  );
  const own = { ...map, on: map.on.map((ink, pixel) => (ink && !foreign.has(labels[pixel]!) ? 1 : 0)) };
  const letter = extentOf(own)!;
  const width = letter.x2 - letter.x1;
  const dropped = new Uint8Array(rectArea(letter));
  for (let pixel = 0; pixel < labels.length; pixel++) {
    if (!foreign.has(labels[pixel]!)) continue;
    const [centreX, centreY] = [pixel % map.width, Math.floor(pixel / map.width)];
    for (let y = Math.max(letter.y1, centreY - 1); y <= Math.min(letter.y2 - 1, centreY + 1); y++) {
      for (let x = Math.max(letter.x1, centreX - 1); x <= Math.min(letter.x2 - 1, centreX + 1); x++) {
        if (!own.on[y * map.width + x]) dropped[(y - letter.y1) * width + x - letter.x1] = 1;
      }
    }
  }
  return { box: moveRect(letter, area.x1, area.y1), dropped };
}

/** Text recognition mixes them up; a U is nearly as wide below as at its top. */
export function tellUFromV(pixels: ScanPixels, box: PixelBox, cut: number): "U" | "V" {
  const map = inkMapOf(pixels, clipBox(box, pixels), cut);
  const { height } = map;
  const part = Math.max(1, Math.round(height / 5));
  const top = inkWidth(map, 0, part);
  const low = inkWidth(map, clamp(height - 2 * part, 0, height), height - Math.floor(part / 2));
  return top > 0 && low >= 0.6 * top ? "U" : "V";
}

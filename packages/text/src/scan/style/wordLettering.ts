/** The look of one word's letters, from its ink alone. */
import { inkMapOf, inkPerRow, openPaper, runLengths } from "../inkMap";
import type { PixelMap } from "../pixelMaps";
import { type PixelBox, type ScanPixels, trueMedian } from "../scanPixels";
import { MOST_WORD_PIXELS } from "./paperAndInk";

/**
 * The measures of a single word, of which `measureScanLettering` takes the medians. Stroke is a
 * share of the ink's height; contrast is 1 where upright or cross strokes are lacking.
 */
export interface WordLettering {
  readonly stroke: number;
  readonly contrast: number;
  readonly slant: number;
  readonly height: number;
  readonly outline: number;
}

const LEAST_INK_HEIGHT = 16;
const LEAST_SAMPLES = 20;
/** Thicker ones are blobs rather than letters. */
const MOST_STROKE = 0.35;

/** The rows from the first with ink to the last; single specks don't count. */
interface InkRows {
  /**
   * Rows count from the top of the word's box, and `last` is still inside, hence the + 1 in loops
   * and heights.
   */
  readonly first: number;
  readonly last: number;
  readonly height: number;
}

/** Null for what can't be measured. The box has whole sides inside the picture. */
export function measureWordLettering(pixels: ScanPixels, box: PixelBox, cut: number): WordLettering | null {
  const [width, height] = [box.x2 - box.x1, box.y2 - box.y1];
  // Also turns away boxes that clipping left empty, whose sides are zero or negative.
  if (width <= 2 || height <= 2 || width * height > MOST_WORD_PIXELS) return null;
  const map = inkMapOf(pixels, box, cut);
  const rows = inkRowsOf(map);
  if (!rows || rows.height < LEAST_INK_HEIGHT) return null;

  const { across, down } = runLengths(width, height, map.on);
  const inked: number[] = [];
  const [thickness, upright, cross]: [number[], number[], number[]] = [[], [], []];
  for (let pixel = rows.first * width; pixel < (rows.last + 1) * width; pixel++) {
    if (!map.on[pixel]) continue;
    inked.push(pixel);
    // The shorter run through a pixel counts as the stroke's thickness: in a stem 4 wide and 40
    // high it is 4. Pixels with equal runs tell nothing about direction and go into neither list
    // below.
    thickness.push(Math.min(across[pixel]!, down[pixel]!));
    if (across[pixel]! < down[pixel]!) upright.push(across[pixel]!);
    if (down[pixel]! < across[pixel]!) cross.push(down[pixel]!);
  }
  if (thickness.length < LEAST_SAMPLES) return null;
  const stroke = trueMedian(thickness) / rows.height;
  if (stroke > MOST_STROKE) return null;

  const [uprightStroke, crossStroke] = [trueMedian(upright), trueMedian(cross)];
  // Two signs of hollow letters are weighed, and the stronger one counts: stems that pair up with
  // a neighbour, and narrow enclosed paper.
  const stems = findStems(map, rows);
  return {
    stroke,
    contrast: uprightStroke > 0 && crossStroke > 0 ? uprightStroke / crossStroke : 1,
    slant: slantOf(map, rows, inked),
    height: rows.height,
    outline: Math.max(
      shareOf(stems, (stem, index) =>
        [stems[index - 1], stems[index + 1]].some((other) => other && isPair(map, rows, stem, other)),
      ),
      thinHoles(map, rows, thickness.length),
    ),
  };
}

function inkRowsOf(map: PixelMap): InkRows | null {
  const counts = inkPerRow(map);
  const most = Math.max(...counts);
  if (most === 0) return null;
  // With 100 inked pixels in the fullest row, a row needs 3. The fullest row passes by itself, so
  // both searches find one.
  const isInked = (count: number) => count >= Math.max(1, 0.03 * most);
  const [first, last] = [counts.findIndex(isInked), counts.findLastIndex(isInked)];
  return { first, last, height: last - first + 1 };
}

const SHEAR_STEP = 0.03;
/**
 * From -0.15 to 0.45. Leans above `MOST_SLANT` can come out here, and `measureScanLettering` then
 * counts them as 0.
 */
const [FIRST_SHEAR, LAST_SHEAR] = [-5, 15];

/** The shear that gathers the ink in the fewest columns; 0 unless it does so far better than upright columns. */
function slantOf({ width, height }: PixelMap, rows: InkRows, inked: readonly number[]): number {
  const centre = (rows.first + rows.last) / 2;
  // Room on both sides for shifted ink. Shearing about the middle row moves a pixel by at most
  // 0.45 times half the height, which is less than this margin.
  const margin = Math.ceil(0.3 * height) + 1;
  const columns = new Float64Array(width + Math.ceil(0.6 * height) + 2);
  const sharpness = (shear: number) => {
    columns.fill(0);
    for (const pixel of inked) {
      const column = Math.round((pixel % width) + shear * (Math.floor(pixel / width) - centre)) + margin;
      if (column >= 0 && column < columns.length) columns[column]!++;
    }
    // The amount of ink stays the same, so squares reward gathering it: 8 pixels in one column
    // give 64, but 32 when split over two.
    return columns.reduce((sum, count) => sum + count * count, 0);
  };
  const upright = sharpness(0);
  let best = { shear: 0, score: 0 };
  for (let step = FIRST_SHEAR; step <= LAST_SHEAR; step++) {
    const shear = step * SHEAR_STEP;
    const score = step === 0 ? upright : sharpness(shear);
    // Near ties go to the smaller lean: a steeper shear has to win by more than 0.2%.
    const isNearerUpright = score >= best.score && Math.abs(shear) < Math.abs(best.shear);
    if (score > 1.002 * best.score || isNearerUpright) best = { shear, score };
  }
  return upright > 0 && best.score >= 1.25 * upright ? best.shear : 0;
}

interface Stem {
  readonly centre: number;
  readonly width: number;
  readonly top: number;
  readonly foot: number;
}

const MOST_GAP_ROWS = 4;

/** Upright strokes of at least half the letters' height, from left to right. */
function findStems(map: PixelMap, rows: InkRows): Stem[] {
  const stems: Stem[] = [];
  let columns: { top: number; foot: number }[] = [];
  // `end` is the first column after the stem. Columns 10 to 13 close at 14 with their centre at
  // 11, and top and foot come from that middle column. Without gathered columns nothing is added.
  const close = (end: number) => {
    const middle = (columns.length - 1) >> 1;
    if (columns.length > 0)
      stems.push({ centre: end - columns.length + middle, width: columns.length, ...columns[middle]! });
    columns = [];
  };
  for (let x = 0; x < map.width; x++) {
    const run = longestRunDown(map, rows, x);
    const isStem = run.foot - run.top + 1 >= 0.5 * rows.height;
    // A run that starts much higher or lower than the stem's first column begins a new stem, so
    // closing must come before the push. At a height of 40 that is more than 6 rows.
    if (!isStem || (columns[0] && Math.abs(run.top - columns[0].top) > 0.15 * rows.height)) close(x);
    if (isStem) columns.push(run);
  }
  // A stem that reaches the right edge has no later column to close it.
  close(map.width);
  return stems;
}

function longestRunDown({ width, on }: PixelMap, rows: InkRows, x: number): { top: number; foot: number } {
  let best = { top: 0, foot: -1 };
  let run = { top: 0, foot: -1 };
  for (let y = rows.first; y <= rows.last; y++) {
    if (!on[y * width + x]) continue;
    // Small gaps are bridged and count towards the length: ink in rows 10 and 15 is one run, in
    // rows 10 and 16 two. A column without ink keeps foot -1 and so has length 0.
    run = run.foot >= 0 && y - run.foot - 1 <= MOST_GAP_ROWS ? { top: run.top, foot: y } : { top: y, foot: y };
    if (run.foot - run.top > best.foot - best.top || best.foot < 0) best = run;
  }
  return best;
}

function shareOf(stems: readonly Stem[], test: (stem: Stem, index: number) => boolean): number {
  return stems.length < 2 ? 0 : stems.filter(test).length / stems.length;
}

/** Whether two stems are the two lines of one hollow stroke. */
function isPair({ width, on }: PixelMap, { height }: InkRows, one: Stem, other: Stem): boolean {
  const [left, right] = one.centre < other.centre ? [one, other] : [other, one];
  const apart = right.centre - left.centre;
  const wider = Math.max(one.width, other.width);
  if (apart > 0.16 * height || apart < 2.5 * wider) return false;
  const [top, foot] = [Math.max(one.top, other.top), Math.min(one.foot, other.foot)];
  if (foot - top < 0.5 * height) return false;
  const [first, last] = [left.centre + Math.ceil(wider / 2) + 1, right.centre - Math.ceil(wider / 2) - 1];
  if (last < first) return false;
  let [rows, empty] = [0, 0];
  for (let y = top; y <= foot; y += 2) {
    let inked = 0;
    for (let x = first; x <= last; x++) inked += on[y * width + x]!;
    rows++;
    // A third of the gap may be inked, so that specks don't spoil a row; seven in ten of the rows
    // looked at must pass.
    if (inked <= 0.34 * (last - first + 1)) empty++;
  }
  return empty >= 0.7 * rows;
}

/** How much paper is enclosed in narrow places, as between the lines of hollow letters; from 0 to 1. */
function thinHoles(map: PixelMap, rows: InkRows, inkPixels: number): number {
  const open = openPaper(map);
  const holes = map.on.map((ink, pixel) => (ink || open.on[pixel] ? 0 : 1));
  const { across, down } = runLengths(map.width, map.height, holes);
  let [all, thin] = [0, 0];
  for (let pixel = 0; pixel < holes.length; pixel++) {
    if (!holes[pixel]) continue;
    all++;
    if (Math.min(across[pixel]!, down[pixel]!) <= 0.2 * rows.height) thin++;
  }
  // Few holes against the ink weaken the result: 140 pixels, all thin, beside 1000 of ink give 140
  // / 350 = 0.4.
  return all === 0 ? 0 : (thin / all) * Math.min(1, all / (0.35 * inkPixels));
}

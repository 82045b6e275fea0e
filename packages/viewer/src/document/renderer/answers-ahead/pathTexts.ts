import { pageProxyId, renderProgress } from "../innerState";
import { OPERATION } from "../operations";
import type { RendererPage, RenderTask } from "../rendererLibrary";

/**
 * Half of the work of drawing a sheet is to make its long paths, step by step. The browser makes one of a text in a fifth of
 * the time. So the host writes them down, and the renderer finds them made. By their places in the drawing list.
 */
export type PathTexts = Readonly<Record<number, Uint8Array>>;

/** In numbers. Shorter paths are made as quickly without. */
const LEAST_LENGTH = 50;
/** What the longest number takes, with its letter and a space. */
const NUMBER_BYTES = 28;
/** The letters of the renderer's steps, and how many numbers belong to each. */
const LETTERS = [..."MLCQZ"].map((letter) => letter.charCodeAt(0));
const NUMBERS = [2, 2, 6, 4, 0];
const MOVE = 0;
const [ZERO, MINUS, POINT, SPACE] = [..."0-. "].map((letter) => letter.charCodeAt(0));
const DECIMALS = 3;

/** The long paths of a piece of a drawing list that begins at this place of the whole. */
export function pathTexts(codes: readonly number[], operands: readonly unknown[], start: number): PathTexts {
  const texts: Record<number, Uint8Array> = {};
  for (const [index, code] of codes.entries()) {
    const steps = code === OPERATION.constructPath && (operands[index] as [number, [unknown]])[1][0];
    if (steps instanceof Float32Array && steps.length >= LEAST_LENGTH && isText(steps)) {
      texts[start + index] = textOf(steps);
    }
  }
  return texts;
}

/** The browser breaks off a text that doesn't begin with a move, or has other than numbers. */
function isText(steps: Float32Array): boolean {
  return steps[0] === MOVE && steps.every(Number.isFinite);
}

function textOf(steps: Float32Array): Uint8Array {
  const text = new Uint8Array(steps.length * NUMBER_BYTES);
  let end = 0;
  for (let at = 0; at < steps.length; ) {
    const step = steps[at++];
    text[end++] = LETTERS[step];
    for (let next = at + NUMBERS[step]; at < next; ) end = writeNumber(text, end, steps[at++]);
  }
  return text.slice(0, end);
}

/**
 * Most files have three decimals at most, and whole numbers are written much sooner than others. With an exponent the browser
 * would read some a little off, and the edges of lines would look different.
 */
function writeNumber(text: Uint8Array, start: number, value: number): number {
  const thousandths = Math.abs(Math.round(value * 1000));
  if (thousandths > 2 ** 30 || Math.fround(thousandths / 1000) !== Math.abs(value)) {
    return start + new TextEncoder().encodeInto(`${value} `, text.subarray(start)).written;
  }
  let first = start;
  if (value < 0) text[first++] = MINUS;
  let point = first;
  for (let rest = thousandths; rest >= 1000; rest = Math.trunc(rest / 10)) point++;
  const end = point + 1 + DECIMALS;
  for (let at = end - 1, rest = thousandths; at >= first; at--) {
    if (at === point) continue;
    text[at] = ZERO + (rest % 10);
    rest = Math.trunc(rest / 10);
  }
  text[point] = POINT;
  text[end] = SPACE;
  return end + 1;
}

/** By the number of the page. */
const awaited = new Map<number, MadePaths>();

/** Makes each path when the renderer first looks for it. */
class MadePaths extends Map<number, Path2D> {
  constructor(readonly texts: PathTexts) {
    super();
  }

  override get(place: number): Path2D | undefined {
    const made = super.get(place);
    if (made || !(place in this.texts)) return made;
    const path = new Path2D(new TextDecoder().decode(this.texts[place]));
    this.set(place, path);
    return path;
  }
}

/** For the drawing of this page that asks for its list now. */
export function offerPaths(page: number, texts: PathTexts): void {
  awaited.set(page, new MadePaths(texts));
}

/** To be called when a page has begun to be drawn on the page's thread. */
export function takePaths(page: RendererPage, task: RenderTask): void {
  const number = pageProxyId(page);
  const paths = number !== null && awaited.get(number);
  const list = paths && renderProgress(task)?.operatorList;
  if (list) Object.assign(list, { pathCache: paths });
  if (number !== null) awaited.delete(number);
}

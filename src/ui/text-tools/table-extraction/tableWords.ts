/** Words with their places: from the text of a page, or from its picture. */

import { answerText } from "@app/adapter/view/selection-and-search/answerHits";
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { radToDeg } from "@quorvel/core/geometry/numbers";
import { addPoints, scalePoint } from "@quorvel/core/geometry/point";
import { rectCentre, rectContainsPoint, rectFromPoints, rectHeight } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { FormModel } from "@quorvel/forms/fields/model/formModel";
import type { OcrWord } from "@quorvel/text/ocr/textLayer";
import type { RendererTextItem } from "@quorvel/viewer/document/renderer/rendererLibrary";

/** The box is in points, y upwards. */
export interface TableWord extends Rect {
  readonly text: string;
  /** In which direction it reads, in degrees counter-clockwise; 0 when it is missing. */
  readonly ang?: number;
  /** The words of a turned text, which stays whole unless the table turns out to be turned with it. */
  readonly parts?: readonly TableWord[];
}

const MOST_WORDS = 20_000;
/** How far letters reach from the baseline, as shares of their size. */
export const BELOW = 0.2;
const ABOVE = 0.8;
const ABOVE_READ = 0.75;
/** How far from a ruled line a word may end that has it, as a share of its height. */
const STROKE_REACH = 0.5;
/** Steeper text is turned. */
const LEVEL = 0.001;

/** The words whose middle lies in the box. */
export function wordsInBox(items: Iterable<RendererTextItem | { readonly type: string }>, box: Rect): TableWord[] {
  const words: TableWord[] = [];
  const isInside = (word: TableWord) => rectContainsPoint(box, rectCentre(word));
  for (const item of items) {
    if (!("str" in item)) continue;
    for (const word of wordsOfItem(item)) {
      const parts = word.parts?.filter(isInside);
      if (isInside(word)) words.push(parts ? { ...word, parts } : word);
      else words.push(...(parts ?? []));
      if (words.length >= MOST_WORDS) return words;
    }
  }
  return words;
}

/** What is filled into the form's fields in the box, which no page has among its own texts. */
export function answersInBox(
  form: Pick<FormModel, "fields" | "displayValue" | "isHidden">,
  page: PageIndex,
  box: Rect,
): (Rect & { readonly text: string })[] {
  return form.fields.flatMap((field) => {
    const text = answerText(form, field).trim();
    const places = field.widgets.filter((widget) => {
      return widget.page === page && rectContainsPoint(box, rectCentre(widget.rect)) && !form.isHidden(widget);
    });
    return text ? places.map(({ rect }) => ({ text, ...rect })) : [];
  });
}

function wordsOfItem({ str, transform, width, height }: RendererTextItem): TableWord[] {
  const [a = 1, b = 0, c = 0, d = 1, x = 0, y = 0] = transform;
  const size = Math.hypot(c, d) || height || 1;
  if (Math.abs(b) > LEVEL * Math.abs(a) || Math.abs(c) > LEVEL * Math.abs(d)) {
    const length = Math.hypot(a, b) || 1;
    const along = { x: a / length, y: b / length };
    const ang = radToDeg(Math.atan2(b, a));
    const reach = { below: BELOW * size, above: ABOVE * size };
    const parts = stretchesOf(str, width).map(({ text, from, to }) => {
      return { text, ang, ...textBox(addPoints({ x, y }, scalePoint(along, from)), along, to - from, reach) };
    });
    const text = str.trim();
    const whole = { text, ang, ...textBox({ x, y }, along, width, reach) };
    return parts.length > 1 ? [{ ...whole, parts }] : text === "" ? [] : [whole];
  }
  return stretchesOf(str, width).map(({ text, from, to }) => ({
    text,
    x1: x + from,
    x2: x + to,
    y1: y - BELOW * size,
    y2: y + ABOVE * size,
  }));
}

/** The words of a text, and about where they stand along it. */
function stretchesOf(str: string, width: number) {
  const advance = width / Math.max(1, str.length);
  return Array.from(str.matchAll(/\S+/g), ({ 0: text, index }) => {
    return { text, from: index * advance, to: (index + text.length) * advance };
  });
}

/** Around a text of that width, which begins at a point of its baseline. */
function textBox(
  start: Point,
  along: Point,
  width: number,
  reach: { readonly below: number; readonly above: number },
): Rect {
  const up = { x: -along.y, y: along.x };
  const end = addPoints(start, scalePoint(along, width));
  const [below, above] = [scalePoint(up, -reach.below), scalePoint(up, reach.above)];
  return rectFromPoints([start, end].flatMap((point) => [addPoints(point, below), addPoints(point, above)]));
}

/** The words that were read in a scan, on the page. */
export function wordsOfScan(words: readonly OcrWord[]): TableWord[] {
  return words.slice(0, MOST_WORDS).map(({ text, x, y, dx, dy, width, size }) => {
    const reach = { below: BELOW * size, above: ABOVE_READ * size };
    return { text, ang: radToDeg(Math.atan2(dy, dx)), ...textBox({ x, y }, { x: dx, y: dy }, width, reach) };
  });
}

/** What the lines between columns look like to the engine. */
const STROKES = /^[|¦[\]]+|[|¦[\]]+$/g;

/** Takes ruled lines out of the words that they were read as, or with. */
export function withoutRules(words: readonly TableWord[], columns: readonly number[]): TableWord[] {
  return words.flatMap((word) => {
    const reach = STROKE_REACH * rectHeight(word);
    const isRuled = (x: number) => columns.some((column) => Math.abs(column - x) <= reach);
    const text = word.text.replace(STROKES, (strokes, at: number) =>
      isRuled(at === 0 ? word.x1 : word.x2) ? "" : strokes,
    );
    return text === "" ? [] : [{ ...word, text }];
  });
}

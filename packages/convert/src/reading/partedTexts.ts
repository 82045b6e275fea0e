import type { Matrix } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { firstIndexInSorted } from "@quorvel/core/sortedList";
import type { DrawnGlyph } from "@quorvel/viewer/document/drawnGlyphs";
import type { RecordedLine, RecordedPiece, RuleLine } from "./pageRecord";
import { segmentsOf } from "./segments";
import type { TextShow } from "./textLines";

/** Shares of the text's size: from the line that letters stand on to their middle, and how far a letter may reach over a border. */
const MIDDLE = 0.3;
const OVERHANG = 0.15;
/** Letters of one word stand closer together. */
const GAP = 0.04;
/** The blank between two words of one text is no wider, also where a line of the drawing runs through it. */
const WORD_GAP = 0.34;
/** How far letters of one line may stand above each other. */
const SAME_LINE = 0.25;

/** A letter on the page as it is shown. */
interface ShownLetter {
  readonly x1: number;
  readonly x2: number;
  readonly y: number;
  /** 0 for a blank. */
  readonly length: number;
}

/** The letters that can be seen to read from left to right, from the top; `toView` leads from page space to the page as it is shown. */
export function levelLetters(glyphs: readonly DrawnGlyph[], toView: Matrix): ShownLetter[] {
  return glyphs
    .flatMap(({ text, origin, along }) => {
      const { length } = text.replace(/\s+/g, "");
      const start = transformPoint(toView, origin);
      const end = transformPoint(toView, { x: origin.x + along.x, y: origin.y + along.y });
      const isLevel = Math.abs(end.y - start.y) < Math.abs(end.x - start.x);
      return isLevel ? [{ x1: Math.min(start.x, end.x), x2: Math.max(start.x, end.x), y: start.y, length }] : [];
    })
    .sort((a, b) => a.y - b.y);
}

/** Where upright lines cross a stretch of a page at a height. */
function bordersAcross(rules: readonly RuleLine[], x1: number, x2: number, y: number): number[] {
  const crossing = segmentsOf(rules).upright.between(x1, x2);
  return crossing.filter(({ from, to }) => from <= y && y <= to).map(({ at }) => at);
}

/** Whether an upright line runs through a text, or through what the renderer took for one. */
export function isCrossed(rules: readonly RuleLine[], { x, w, top, size }: TextShow): boolean {
  return bordersAcross(rules, x + OVERHANG * size, x + w - OVERHANG * size, top - MIDDLE * size).length > 0;
}

/**
 * The renderer gives texts that stand close together as one, even where a ruled line parts them. A text that was written over
 * lines has letters on them, and stays whole.
 */
export function partedText(
  show: TextShow,
  rules: readonly RuleLine[],
  letters: readonly ShownLetter[],
  isRtl: boolean,
): TextShow[] {
  const { x, w, top, size, text } = show;
  const reach = OVERHANG * size;
  const drawn = lettersBeside(letters, top, SAME_LINE * size)
    .filter(({ x1, x2 }) => (x1 + x2) / 2 > x - reach && (x1 + x2) / 2 < x + w + reach)
    .sort((a, b) => a.x1 - b.x1);
  const own = drawn.filter(({ length }) => length > 0);
  const cuts = new Set<number>();
  for (const border of bordersAcross(rules, x + reach, x + w - reach, top - MIDDLE * size)) {
    const next = own.findIndex(({ x1, x2 }) => (x1 + x2) / 2 > border);
    if (next <= 0) continue;
    const gap = { from: own[next - 1].x2, to: own[next].x1 };
    if (gap.to - gap.from < GAP * size || gap.from > border + reach || gap.to < border - reach) return [show];
    const isWordGap = gap.to - gap.from <= WORD_GAP * size;
    const hasBlank = drawn.some(({ length, x1 }) => length === 0 && x1 >= gap.from - reach && x1 < gap.to);
    if (!isWordGap || !hasBlank) cuts.add(next);
  }
  const groups = [0, ...cuts].map((from, index) => own.slice(from, [...cuts, own.length][index]));
  if (groups.length < 2) return [show];
  const texts = splitLetters(text, (isRtl ? groups.toReversed() : groups).map(lengthOf));
  return (isRtl ? texts.reverse() : texts).map((part, index) => {
    const [first, last] = [groups[index][0], groups[index].at(-1)!];
    return { ...show, x: first.x1, w: last.x2 - first.x1, text: part };
  });
}

function lengthOf(letters: readonly ShownLetter[]): number {
  return letters.reduce((sum, { length }) => sum + length, 0);
}

/** Cuts a text so that its parts have these shares of its letters, without counting blanks. */
function splitLetters(text: string, lengths: readonly number[]): string[] {
  const all = lengths.reduce((sum, length) => sum + length, 0);
  const places = Array.from(text.matchAll(/\S/g), ({ index }) => index);
  let before = 0;
  return lengths.map((length) => {
    const [start, end] = [before, before + length].map((count) => Math.round((count / all) * places.length));
    before += length;
    return text.slice(places[start] ?? text.length, places[end] ?? text.length).trimEnd();
  });
}

function lettersBeside(letters: readonly ShownLetter[], y: number, reach: number): ShownLetter[] {
  return letters.slice(
    firstIndexInSorted(letters, (letter) => letter.y >= y - reach),
    firstIndexInSorted(letters, (letter) => letter.y > y + reach),
  );
}

/** Notes which pieces of a line an upright line parts from those before them. */
export function markParted(line: RecordedLine, rules: readonly RuleLine[]): RecordedLine {
  const y = line.top - MIDDLE * line.size;
  const items = line.items.map((piece, index): RecordedPiece => {
    const before = line.items[index - 1];
    if (!before) return piece;
    const isParted = bordersAcross(rules, before.x + before.w / 2, piece.x + piece.w / 2, y).length > 0;
    return isParted ? { ...piece, isParted } : piece;
  });
  return { ...line, items };
}

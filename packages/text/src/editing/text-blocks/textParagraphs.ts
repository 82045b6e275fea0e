import type { Rect } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { isSameInk } from "./inks";
import { isPartedByRule, isRuled } from "./rules";
import type { Frame } from "./textFrames";
import { isSameTextSize, lineText, type TextBlockLine } from "./textLines";

/** In font sizes, from one baseline to the next. */
const LEAST_STEP = 0.9;
const MOST_STEP = 2.2;
const USUAL_STEP = 1.6;
/** How much wider than those before a wide step may be. */
const EVEN_STEP = 1.25;
const EVEN_CELL_STEP = 1.4;
const LEAST_SHARED_COLUMNS = 3;
const LONE_NUMBER = /^\s*\d{1,3}[.)]?\s*$/;
const SAME_EDGE = 0.75;
const RAGGED_EDGE = 0.3;

export const MARKER = /^\s*(?:[•‣▪◦–-]|\d{1,4}[.)]|[A-Za-z][.)]|[ivxlc]{1,6}[.)])\s+(?=\S)/;

/** Groups the lines of a page, which come from the top down, into paragraphs. */
export function textParagraphs(
  lines: readonly TextBlockLine[],
  frame: Frame,
  rules: readonly Rect[],
): TextBlockLine[][] {
  const used = new Set<TextBlockLine>();
  const paragraphs: TextBlockLine[][] = [];
  lines.forEach((line, index) => {
    if (used.has(line)) return;
    const group = [line];
    used.add(line);
    let next = nextLine(lines, index, group, { used, frame, rules });
    while (next !== null) {
      group.push(lines[next]);
      used.add(lines[next]);
      next = nextLine(lines, next, group, { used, frame, rules });
    }
    paragraphs.push(...splitGroup(group, rules));
  });
  return paragraphs;
}

interface Grouping {
  readonly used: ReadonlySet<TextBlockLine>;
  readonly frame: Frame;
  readonly rules: readonly Rect[];
}

/** The place of the first line below that goes on with a group. */
function nextLine(
  lines: readonly TextBlockLine[],
  from: number,
  group: readonly TextBlockLine[],
  { used, frame, rules }: Grouping,
): number | null {
  const last = group[group.length - 1];
  if (last.isInterrupted || last.runs.some(({ run }) => run.vertical)) return null;
  const average = group.length > 1 ? (group[0].baseline - last.baseline) / (group.length - 1) : null;
  for (let place = from + 1; place < lines.length; place++) {
    const line = lines[place];
    const step = last.baseline - line.baseline;
    if (step > MOST_STEP * last.size) return null;
    if (step < LEAST_STEP * last.size || used.has(line) || line.runs.some(({ run }) => run.vertical)) continue;
    const even = line.isCell && last.isCell ? EVEN_CELL_STEP : EVEN_STEP;
    if (average !== null && step > USUAL_STEP * last.size && step > even * average) continue;
    if (line.invisible !== last.invisible || !isSameTextSize(line, last) || !isSameInk(line.ink, last.ink)) continue;
    // A heading keeps its own weight.
    if (line.bold !== last.bold && !line.invisible) continue;
    if (group.some((upper) => isNextRow(upper, line))) return null;
    if (line.left >= last.right || line.right <= last.left || !isAligned(last, line, frame)) continue;
    if (!isPartedByRule(last, line, rules)) return line.isInterrupted ? null : place;
  }
  return null;
}

/** Whether two cells belong to rows of a table. A text that goes on in its cell has few others beside it. */
function isNextRow(upper: TextBlockLine, lower: TextBlockLine): boolean {
  if (upper.isLabelled && lower.isLabelled) return true;
  return [...upper.columns].filter((column) => lower.columns.has(column)).length >= LEAST_SHARED_COLUMNS;
}

function isAligned(upper: TextBlockLine, lower: TextBlockLine, frame: Frame): boolean {
  const room = SAME_EDGE * upper.size;
  const edges = [
    lower.left - upper.left,
    inkLeft(lower, frame) - inkLeft(upper, frame),
    lower.inkRight - upper.inkRight,
    (lower.left + lower.inkRight - upper.left - upper.inkRight) / 2,
    lower.left - (itemLeft(upper, frame) ?? upper.left),
  ];
  return edges.some((distance) => Math.abs(distance) <= room);
}

/** Some programs indent lines by blanks, and others of the same paragraph by their place. */
function inkLeft({ runs: [{ text, glyphs, left }] }: TextBlockLine, { toFrame }: Frame): number {
  const first = /^\s/.test(text) && glyphs.find(({ unicode }) => unicode !== null && unicode.trim() !== "");
  return first ? transformPoint(toFrame, first.quad[0]).x : left;
}

/** Where the text of a list item begins behind its marker: the lines that follow hang under it. */
function itemLeft({ runs }: TextBlockLine, { toFrame }: Frame): number | null {
  const [first, second] = runs;
  const marker = MARKER.exec(`${first.text}${second ? " x" : ""}`)?.[0];
  if (marker === undefined) return null;
  if (marker.trim() === first.text.trim()) return second?.left ?? null;
  const glyph = first.glyphs[marker.length];
  return glyph ? transformPoint(toFrame, glyph.quad[0]).x : null;
}

/** Whether a sentence ends with one line and another begins with the next. */
export function endsSentence(text: string, next: string): boolean {
  return /[.:;!?)]$/.test(text) && /^\P{Ll}/u.test(next);
}

function startsItem(line: TextBlockLine): boolean {
  return MARKER.test(lineText(line));
}

function splitGroup(lines: readonly TextBlockLine[], rules: readonly Rect[]): TextBlockLine[][] {
  const whole = [[...lines]];
  if (lines.length === 1 || lines[0].invisible) return whole;
  const spaced = splitAtWideSteps(lines);
  if (spaced.length > 1) return spaced.flatMap((piece) => splitGroup(piece, rules));
  // The numbers of notes, which stand beside them.
  if (lines.every((line) => LONE_NUMBER.test(lineText(line)))) return lines.map((line) => [line]);
  if (isRuled(lines, rules)) return whole;
  const items = lines.map(startsItem);
  if (items.filter(Boolean).length > 1) return splitAt(lines, (index) => items[index]);
  if (lines.length === 2) return whole;
  const texts = lines.map((line) => lineText(line).trim());
  const everyLine = () => lines.map((line) => [line]);
  if (texts.filter((text) => !/\s/.test(text)).length >= 0.75 * lines.length) return everyLine();
  const lefts = lines.map(({ left }) => left);
  if (Math.max(...lefts) - Math.min(...lefts) > RAGGED_EDGE * lines[0].size) return whole;
  const right = Math.max(...lines.map(({ inkRight }) => inkRight));
  const endsEarly = lines.slice(0, -1).map((line, index) => {
    const { left, inkRight, size } = lines[index + 1];
    const next = texts[index + 1];
    const character = (inkRight - left) / Math.max(1, next.length);
    const word = next.split(/\s/, 1)[0].length * character;
    return right - line.inkRight > word + 1.5 * character + 0.25 * size;
  });
  const ends = endsEarly.map((_, index) => endsSentence(texts[index], texts[index + 1]));
  const breaks = endsEarly.filter(Boolean).length;
  if (lines.length >= 4 && lines.every(({ isCell }) => isCell)) {
    const pieces = splitAt(lines, (index) => endsEarly[index - 1]);
    if (pieces.length > 1 && pieces.filter((piece) => piece.length > 1).length > 1) return pieces;
  }
  if (breaks >= 2 && breaks >= 0.4 * endsEarly.length && !areShortNotes(endsEarly, ends)) return everyLine();
  return splitAt(lines, (index) => endsEarly[index - 1] && ends[index - 1]);
}

/** Whether lines end early because whole notes of few lines end there, unlike in a list of names. */
function areShortNotes(endsEarly: readonly boolean[], ends: readonly boolean[]): boolean {
  const breaks = endsEarly.filter(Boolean).length;
  const withinNotes = ends.filter((isEnd, index) => !isEnd && !endsEarly[index]).length;
  const unexplained = ends.filter((isEnd, index) => !isEnd && endsEarly[index]).length;
  return withinNotes >= Math.max(2, breaks) && unexplained <= 0.2 * withinNotes;
}

/** Paragraphs are often told apart only by the room between them. */
function splitAtWideSteps(lines: readonly TextBlockLine[]): TextBlockLine[][] {
  const steps = lines.slice(1).map((line, index) => lines[index].baseline - line.baseline);
  const widest = EVEN_STEP * Math.min(...steps);
  return splitAt(lines, (index) => steps[index - 1] > widest);
}

/** Parts lines before each one that starts something new. */
export function splitAt(lines: readonly TextBlockLine[], starts: (index: number) => boolean): TextBlockLine[][] {
  const pieces: TextBlockLine[][] = [];
  lines.forEach((line, index) => {
    if (index === 0 || starts(index)) pieces.push([line]);
    else pieces[pieces.length - 1].push(line);
  });
  return pieces;
}

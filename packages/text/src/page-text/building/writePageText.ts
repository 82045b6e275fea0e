/*
 * Turns lines in reading order into one page text: a string with boxes for its characters, and
 * lines and words that point into it by offset. A first pass writes the runs, with line breaks and
 * the spaces that wide gaps stand for; a second measures lines and words on the finished
 * characters. Both passes yield after each line so that the caller can pause, and the text comes
 * only as the generator's return value.
 */
import { normaliseDegrees, radToDeg } from "@quorvel/core/geometry/numbers";
import { subtractPoints } from "@quorvel/core/geometry/point";
import { quadCentre } from "@quorvel/core/geometry/quad";
import type { RunLine } from "./buildLines";
import { boxAlong, characterQuad } from "./characterBoxes";
import { CharacterWriter } from "./characterWriter";
import { INSERTED_SPACE, LINE_BREAK, type PageText, type PageTextLine, type TextWord } from "./pageText";
import type { PlacedRun } from "./runLayout";

export interface FlowLine extends RunLine {
  readonly flow: number;
  readonly paragraph: number;
}

interface Span {
  readonly start: number;
  readonly end: number;
}

type Characters = Pick<PageText, "text" | "quads">;

const MARKS = /^\p{Mn}+$/u;

/** Centres this near to each other give no direction. */
const SAME_PLACE = 0.01;

/** Writes lines that are in reading order one after the other. */
export function* writePageText(
  page: number,
  lines: readonly FlowLine[],
  spaceGapFactor: number,
): Generator<void, PageText> {
  const writer = new CharacterWriter();
  const spans: Span[] = [];
  for (const [index, line] of lines.entries()) {
    // Written before `start` is taken, so the break lies in neither line's span.
    if (index > 0) writer.insert("\n", LINE_BREAK, lines[index - 1].rtl);
    const start = writer.length;
    writeRuns(writer, line, spaceGapFactor);
    spans.push({ start, end: writer.length });
    yield;
  }
  const characters = writer.finish();
  const textLines: PageTextLine[] = [];
  const words: TextWord[] = [];
  for (const [index, line] of lines.entries()) {
    textLines.push(textLine(characters, line, spans[index]));
    words.push(...wordsOf(characters, line, spans[index], index));
    yield;
  }
  return { page, ...characters, lines: textLines, words };
}

function writeRuns(writer: CharacterWriter, line: RunLine, spaceGapFactor: number): void {
  let lo = Number.POSITIVE_INFINITY;
  let hi = Number.NEGATIVE_INFINITY;
  let previous: PlacedRun | null = null;
  for (const placed of line.runs) {
    const isMark = isLooseMark(placed);
    if (previous && !isMark) {
      // Mean advances of 6 and 4 give 5: with a factor of 0.3, a gap above 1.5 becomes a space,
      // unless a blank already stands on either side.
      const advance = (placed.run.meanAdvance + previous.run.meanAdvance) / 2;
      const isParted = writer.endsBlank || /^\s/.test(placed.run.text);
      const gap = gapBefore(placed, previous, line, lo, hi);
      if (gap > spaceGapFactor * advance && !isParted) writer.insert(" ", INSERTED_SPACE, line.rtl);
    }
    writer.append(placed.run);
    // A loose mark leaves the reach and `previous` as they were, so the next run is measured from
    // the text before the mark.
    if (isMark) continue;
    lo = Math.min(lo, placed.lo);
    hi = Math.max(hi, placed.hi);
    previous = placed;
  }
}

/** An accent or vowel mark that was drawn on its own stands within a word, wherever that puts it. */
function isLooseMark({ run, lo, hi }: PlacedRun): boolean {
  return lo === hi && MARKS.test(run.text);
}

/** The distance from a run to those before it, which together reach from `lo` to `hi`. */
function gapBefore(placed: PlacedRun, previous: PlacedRun, line: RunLine, lo: number, hi: number): number {
  // Runs may go on to either side here, so the side on which they lie apart counts: after 0..10, a
  // run at 14..20 gives max(4, -20) = 4. Overlapping runs give a negative gap.
  if (line.mixed) return Math.max(placed.lo - previous.hi, previous.lo - placed.hi);
  return line.rtl ? lo - placed.hi : placed.lo - hi;
}

function textLine(characters: Characters, line: FlowLine, { start, end }: Span): PageTextLine {
  return {
    start,
    end,
    quad: boxAlong(characters, start, end, line.dir),
    angle: readingAngle(characters, start, end) ?? line.angle,
    ...(line.rtl && { rtl: true }),
    ...(line.mixed && { mixed: true }),
    paragraph: line.paragraph,
    flow: line.flow,
  };
}

/** The direction from a line's first character to its last, blanks aside; null when they stand in one place. */
function readingAngle(characters: Characters, start: number, end: number): number | null {
  const text = characters.text.slice(start, end);
  const first = text.search(/\S/);
  if (first < 0) return null;
  const from = quadCentre(characterQuad(characters, start + first));
  // Trimming only the end keeps offsets counted from `start`. A line with a single visible
  // character gets the same centre twice, and so null.
  const to = quadCentre(characterQuad(characters, start + text.trimEnd().length - 1));
  const { x, y } = subtractPoints(to, from);
  if (Math.abs(x) <= SAME_PLACE && Math.abs(y) <= SAME_PLACE) return null;
  return normaliseDegrees(radToDeg(Math.atan2(y, x)));
}

function wordsOf(characters: Characters, line: FlowLine, { start, end }: Span, index: number): TextWord[] {
  return Array.from(characters.text.slice(start, end).matchAll(/\S+/g), (match) => {
    // Matches count from the slice: in a line that starts at 7, "ab cd" gives 7..9 and 10..12. A
    // blank line gives no words.
    const from = start + match.index;
    const to = from + match[0].length;
    return { start: from, end: to, quad: boxAlong(characters, from, to, line.dir), line: index };
  });
}

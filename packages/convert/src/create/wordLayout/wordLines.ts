/*
 * Turns runs of styled text into lines of words with measured widths and draws them on a page.
 * splitWords measures each word once, and the later steps reuse that width together with the
 * word's own face and run. breakLines groups the words by width, lineMetrics and offsetInLine tell
 * how high a line is and where it starts, and drawLine paints it from left to right. breakLines
 * doesn't cut words, so those too wide for a line must go through brokenWord before it. No state
 * is kept between calls.
 */
import type { Rgb } from "@quorvel/editing/pages/output/pageDrawing";
import { BLACK_RGB, type CreatedPage } from "../faces/createdPage";
import { type Face, type FaceSet, shownText } from "../faces/faceSet";
import type { ParaFormat, WordAlignment, WordRun } from "../word-reading/model";

/** A piece of text that isn't broken, with its width in points. */
export interface Word {
  readonly text: string;
  readonly run: WordRun;
  readonly face: Face;
  readonly w: number;
  /** The gap behind it. */
  space: number;
  /** It breaks the line, and shows nothing. */
  readonly br: boolean;
}

/**
 * Spaces don't become words: they widen the gap of the word before, even when that word came from
 * an earlier run. Spaces before the first word are dropped, and those right behind a break go to
 * the break, whose gap breakLines ignores.
 */
export function splitWords(runs: readonly WordRun[], faces: FaceSet): Word[] {
  const words: Word[] = [];
  for (const run of runs) {
    const standard = faces.standardFace(run);
    const { size, spacing = 0 } = run;
    for (const [part] of run.text.matchAll(/\n| +|[^ \n]+/g)) {
      const last = words.at(-1);
      if (part === "\n") words.push({ text: "", run, face: standard, w: 0, space: 0, br: true });
      else if (part.startsWith(" ")) {
        if (last) last.space += standard.width(" ", size) + spacing;
      } else {
        const text = shownText(part);
        if (text === "") continue;
        const face = faces.faceFor(text, run);
        // Spacing is added behind every character, the last one too. Spreading the text counts a
        // surrogate pair as one, so five characters with a spacing of 0.5 add 2.5.
        const w = face.width(text, size) + spacing * [...text].length;
        words.push({ text, run, face, w, space: 0, br: false });
      }
    }
  }
  return words;
}

/** At least one line, which may be empty. A word that is wider than the line stands alone. */
export function breakLines(words: readonly Word[], width: number): Word[][] {
  let line: Word[] = [];
  // `lines` holds the same array as `line`, so words pushed later show up in it.
  const lines = [line];
  let used = 0;
  for (const word of words) {
    // The word's own gap isn't part of the test, so it may hang over the edge: with 63 of 100
    // used, a word of 37 still fits. Without the check on length, a word that is too wide would
    // leave an empty line before it.
    if (word.br || (line.length > 0 && used + word.w > width)) {
      line = [];
      lines.push(line);
      used = 0;
    }
    // A break is in no line itself, so two in a row leave an empty line between them.
    if (word.br) continue;
    line.push(word);
    used += word.w + word.space;
  }
  return lines;
}

/** In pieces that fit where no line can hold the word, as with long addresses. */
export function brokenWord(word: Word, width: number): readonly Word[] {
  if (word.w <= width) return [word];
  const { face, run, space } = word;
  const pieces: Word[] = [];
  let [text, w] = ["", 0];
  for (const character of word.text) {
    const more = face.width(character, run.size) + (run.spacing ?? 0);
    // A piece takes at least one character, however narrow the line is, so no empty pieces arise.
    // With characters of 6 and a width of 20, ten of them become pieces of 3, 3, 3 and 1.
    if (text !== "" && w + more > width) {
      pieces.push({ ...word, text, w, space: 0 });
      [text, w] = ["", 0];
    }
    text += character;
    w += more;
  }
  // Only the last piece keeps the gap; the others end in the middle of the word.
  return [...pieces, { ...word, text, w, space }];
}

export interface LineMetrics {
  readonly height: number;
  /** From the bottom of the line to the baseline. */
  readonly drop: number;
}

/**
 * Smaller text, and a line without words, get the height of this size.
 */
const LEAST_SIZE = 11;
/**
 * The first pattern found anywhere in the name wins.
 */
const LINE_FACTORS: readonly (readonly [faces: RegExp, factor: number])[] = [
  [/arial|helvetica|liberation sans|liberation serif|times|georgia/i, 1.149],
  [/cambria|caladea/i, 1.172],
  [/courier|cousine|consolas/i, 1.133],
];
const USUAL_FACTOR = 1.22;

function lineFactor(font: string): number {
  return LINE_FACTORS.find(([faces]) => faces.test(font))?.[1] ?? USUAL_FACTOR;
}

/**
 * The largest run sets the size and the font. For 12 point Arial and a `line` of 1.5 without a
 * rule, single is 13.788, the height 20.682 and the drop 2.52 + 6.894 = 9.414: what goes beyond a
 * single line lies below the baseline.
 */
export function lineMetrics(words: readonly Word[], format: ParaFormat): LineMetrics {
  let largest: WordRun | null = null;
  for (const { run } of words) if (!largest || run.size > largest.size) largest = run;
  const size = Math.max(LEAST_SIZE, largest?.size ?? 0);
  // An empty font name counts as none here, which `??` wouldn't do.
  const single = size * lineFactor(largest?.font || format.font || "");
  const { line, rule } = format;
  if (rule === "exact") return { height: line, drop: 0.21 * size };
  // `line` is a height for "atLeast" and "exact", but otherwise a factor.
  const height = rule === "atLeast" ? Math.max(single, line) : single * line;
  return { height, drop: 0.21 * size + Math.max(0, height - single) };
}

/** How far from the left of its room a line begins. */
export function offsetInLine(words: readonly Word[], room: number, align: WordAlignment = "left"): number {
  if (align === "left" || words.length === 0) return 0;
  // The gap behind the last word doesn't show, so it mustn't shift the line.
  const width = words.reduce((sum, { w, space }) => sum + w + space, 0) - words.at(-1)!.space;
  // With 80 left over, a centred line starts at 40. A line wider than its room starts at 0 and not
  // left of it.
  return Math.max(0, room - width) * (align === "center" ? 0.5 : 1);
}

/** Draws the words of a line side by side. */
export function drawLine(page: CreatedPage, words: readonly Word[], left: number, baseline: number): void {
  let x = left;
  for (const [at, word] of words.entries()) {
    // Decorations cover the gap up to the next word, so that they look unbroken, but stop at the
    // end of the last word.
    drawWord(page, word, x, baseline, at === words.length - 1 ? word.w : word.w + word.space);
    x += word.w + word.space;
  }
}

/** `decorated` is how far its lines and its ground reach. */
function drawWord(page: CreatedPage, { text, run, face, w }: Word, x: number, y: number, decorated: number): void {
  const { size, color = BLACK_RGB, spacing, highlight, underline, underlineColor, strike } = run;
  // The ground is filled before the text is drawn, or it would cover the letters.
  if (highlight) {
    const bottom = y - 0.22 * size;
    page.fill({ x1: x, y1: bottom, x2: x + decorated, y2: bottom + 1.1 * size }, highlight);
  }
  page.text(text, face, x, y, { size, colour: color, spacing });
  const thickness = Math.max(0.4, size / 18);
  if (underline) {
    const style = underline === true ? "" : underline;
    // The style "words" leaves the gaps without a line.
    const width = style === "words" ? w : decorated;
    drawUnderline(page, { style, x, y: y - 0.12 * size, width, thickness, colour: underlineColor ?? color });
  }
  if (!strike) return;
  const middle = y + 0.3 * size;
  for (const height of strike === "double" ? [middle, middle + 2.2 * thickness] : [middle]) {
    page.line(
      [
        [x, height],
        [x + decorated, height],
      ],
      { width: thickness, colour: color },
    );
  }
}

interface Underline {
  readonly style: string;
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly thickness: number;
  readonly colour: Rgb;
}

/** In widths of the line. */
const DASHES: Readonly<Record<string, readonly number[]>> = {
  dotted: [1, 1.2],
  dottedHeavy: [1, 1.2],
  dash: [3, 2],
  dashedHeavy: [3, 2],
  dashLong: [6, 3],
  dashLongHeavy: [6, 3],
  dotDash: [3, 1.5, 1, 1.5],
  dashDotHeavy: [3, 1.5, 1, 1.5],
  dotDotDash: [3, 1.5, 1, 1.5, 1, 1.5],
  dashDotDotHeavy: [3, 1.5, 1, 1.5, 1, 1.5],
};
const MAX_TEETH = 2000;

function drawUnderline(page: CreatedPage, { style, x, y, width, thickness, colour }: Underline): void {
  const isHeavy = style === "thick" || style.endsWith("Heavy");
  const stroke = { width: isHeavy ? 2 * thickness : thickness, colour };
  // Offsets in stroke widths; a style that isn't a wave gives undefined and goes on to the
  // straight lines.
  const waves = { wave: [0], wavyHeavy: [0], wavyDouble: [-1.6, 1.6] }[style];
  if (waves) {
    for (const offset of waves) page.line(zigzag(x, y + offset * stroke.width, width, stroke.width), stroke);
    return;
  }
  // Scaled by the stroke, so heavy styles have longer dashes too. A style without an entry gets an
  // unbroken line.
  const dash = DASHES[style]?.map((length) => length * stroke.width);
  for (const offset of style === "double" ? [-1.1 * thickness, 1.1 * thickness] : [0]) {
    page.line(
      [
        [x, y + offset],
        [x + width, y + offset],
      ],
      { ...stroke, dash },
    );
  }
}

function zigzag(x: number, y: number, width: number, stroke: number): [number, number][] {
  // A stroke of 0.5 gives teeth of 1.5, so a width of 10 takes 7 of them, the last one cut short
  // at the end.
  const tooth = Math.max(1, 3 * stroke);
  const count = Math.min(MAX_TEETH, Math.ceil(width / tooth));
  const places = Array.from({ length: count }, (_, at): [number, number] => [
    x + Math.min(width, (at + 1) * tooth),
    y + (at % 2 === 0 ? stroke : -stroke),
  ]);
  return [[x, y], ...places];
}

/** The letters of a paragraph as they stand on the page, for changing some of them and leaving the others where they are. */
import { multiplyMatrices, transformPoint } from "@quorvel/core/geometry/matrix";
import { itemAt, type PageState } from "@quorvel/editing/content/objects/page-objects/pageState";
import type { PlacedText } from "@quorvel/editing/content/stream/interpreter";
import type { FontInfo } from "@quorvel/editing/pages/content/font-metrics/fontInfo";
import { hasRightToLeftChars } from "../right-to-left/editDirection";
import { withMarks } from "../text-blocks/arabicMarks";
import { partsWord } from "../text-blocks/compounds";
import type { Ink } from "../text-blocks/inks";
import type { TextBlock } from "../text-blocks/textBlock";
import { type Frame, type FramedRun, framedRuns } from "../text-blocks/textFrames";
import { lineText, type TextBlockLine, textLines } from "../text-blocks/textLines";
import { writableFontOf } from "../textFaces/documentFonts";
import type { FaceUse } from "../textFaces/faceUse";

/** An operation that draws letters of the paragraph. */
export interface LetterSource {
  readonly item: PlacedText;
  /** For writing more letters with it. */
  readonly font: FontInfo;
  readonly baseFont: string;
  /** On the page. */
  readonly size: number;
  /** How long a unit of the text's own space is on the page. */
  readonly unit: number;
  /** Where it begins along its line. */
  readonly left: number;
  /** How far its letters reach across the line. */
  readonly bottom: number;
  readonly top: number;
  readonly line: number;
  /** Draws a small figure over the line: other letters can't look like it. */
  readonly isRaised: boolean;
}

export interface Letter {
  /** More than one character for a ligature. */
  readonly text: string;
  /** What draws it. A typed letter, and a gap that reads as a blank, looks like what this draws. */
  readonly source: LetterSource;
  /** Among the glyphs of its source; null for a gap, and for what was typed. */
  readonly glyph: number | null;
  /** Null for what was typed. */
  readonly place: LetterPlace | null;
  /** To where the next letter begins, if nothing else moves that. */
  readonly width: number;
  /** How a typed letter is drawn. */
  readonly typed?: TypedLook;
}

/** Bytes for the font of its source, or another face. */
export type TypedLook = { readonly bytes: Uint8Array } | { readonly use: FaceUse };

export interface LetterPlace {
  readonly line: number;
  /** Among the letters of its line. */
  readonly index: number;
  readonly left: number;
  /** It begins a column: the gap before it is no blank. */
  readonly isTabbed: boolean;
}

export interface LetterLine {
  /** Those of the paragraph's text. */
  readonly letters: readonly Letter[];
  /** Parts a word at the end of the line, and is no part of the text. */
  readonly hyphen: Letter | null;
  /** Blanks before and behind them, which its text is told without. */
  readonly before: readonly Letter[];
  readonly behind: readonly Letter[];
  readonly left: number;
  /** Where its last letter ends. */
  readonly right: number;
  readonly baseline: number;
}

export interface ParagraphLetters {
  readonly frame: Frame;
  readonly lines: readonly LetterLine[];
}

/** Wider gaps part columns, as a share of the size. */
const COLUMN_GAP = 1.2;
/** Everything in a block has one colour. */
const ANY_INK: Ink = { colour: null, operators: "" };

const isRead = ({ text }: Letter) => text.trim() !== "";
export const isBlank = ({ text }: Letter) => text !== "" && text.trim() === "";

/** Null for text that doesn't run from left to right, and where its letters can't be told. */
export function paragraphLetters(state: PageState, block: TextBlock): ParagraphLetters | null {
  if (hasRightToLeftChars(block.text) || block.runs.some(({ vertical, invisible }) => vertical || invisible))
    return null;
  const items = new Map(block.runs.map((run) => [run, itemAt(state.items, "text", Number(run.id.slice(1)))]));
  if ([...items.values()].includes(null)) return null;
  const marked = withMarks(block.runs, (run) => ({ glyphs: items.get(run)!.glyphs, ink: ANY_INK }));
  const groups = framedRuns(marked);
  if (groups.length !== 1) return null;
  const [{ frame, runs }] = groups;
  const lines = textLines(runs);
  if (lines.length !== block.lines.length) return null;
  const sourceOf = (run: FramedRun, line: number): LetterSource => {
    const item = items.get(run.run)!;
    const { tm, ctm, state: text } = item;
    const [a, b] = multiplyMatrices(tm, ctm);
    const dict = text.fontDict;
    const heights = item.glyphs[0].quad.map((corner) => transformPoint(frame.toFrame, corner).y);
    return {
      item,
      font: dict ? writableFontOf(state.scope.document, dict) : text.font,
      baseFont: run.run.baseFont,
      size: run.size,
      unit: Math.hypot(a, b),
      left: transformPoint(frame.toFrame, transformPoint(ctm, transformPoint(tm, { x: 0, y: 0 }))).x,
      bottom: Math.min(...heights),
      top: Math.max(...heights),
      line,
      isRaised: run.isRaised === true,
    };
  };
  const read = lines.map((line, index) => letterLine(line, index, frame, sourceOf));
  const isRead = read.every((line, index) => line && textOf(line.letters) === block.lines[index].trim());
  if (!isRead) return null;
  const whole = (read as LetterLine[]).map((line, index, all): LetterLine => {
    const next = all[index + 1];
    const last = line.letters.at(-1);
    const isParted = next && last?.text === "-" && partsWord(textOf(line.letters), textOf(next.letters));
    return isParted ? { ...line, letters: line.letters.slice(0, -1), hyphen: last } : line;
  });
  return { frame, lines: whole };
}

/** All that is seen of a line. */
export const shownLetters = ({ letters, hyphen }: LetterLine) => (hyphen ? [...letters, hyphen] : letters);

export const endsInHyphen = (letters: readonly Letter[]) => letters.at(-1)?.text.endsWith("-") === true;

/** Whether the text has a blank between a line and the next one. */
export const endsInBlank = ({ letters, hyphen }: LetterLine) => !hyphen && !endsInHyphen(letters);

export const textOf = (letters: readonly Letter[]) => letters.map(({ text }) => text).join("");

function letterLine(
  line: TextBlockLine,
  index: number,
  { toFrame }: Frame,
  sourceOf: (run: FramedRun, line: number) => LetterSource,
): LetterLine | null {
  const shown = lineText(line);
  const letters: Letter[] = [];
  let [at, end] = [0, line.left];
  const add = (letter: Omit<Letter, "place">, left: number) => {
    const isTabbed = !isBlank(letter as Letter) && left - end > COLUMN_GAP * letter.source.size;
    letters.push({ ...letter, place: { line: index, index: letters.length, left, isTabbed } });
    at += letter.text.length;
  };
  for (const run of line.runs) {
    const source = sourceOf(run, index);
    if (!(source.unit > 0) || !Number.isFinite(source.left)) return null;
    for (const [glyph, { unicode, quad, advance }] of run.glyphs.entries()) {
      const text = unicode ?? "";
      const [left, right] = [transformPoint(toFrame, quad[0]).x, transformPoint(toFrame, quad[1]).x];
      if (shown[at] === " " && !text.startsWith(" ")) add({ text: " ", source, glyph: null, width: left - end }, end);
      if (!shown.startsWith(text, at)) return null;
      add({ text, source, glyph, width: Math.abs(advance) * source.unit }, left);
      if (text.trim() !== "") end = right;
    }
  }
  if (at !== shown.length) return null;
  const first = letters.findIndex((letter) => !isBlank(letter));
  const last = letters.findLastIndex((letter) => !isBlank(letter));
  const [start, finish] = [letters.findIndex(isRead), letters.findLastIndex(isRead)];
  // Blanks between the text and a glyph that stands for no known character belong to that.
  const own = letters.slice(first, last + 1).map((letter, index) => {
    const isOutside = index + first < start || index + first > finish;
    return isOutside ? { ...letter, text: "" } : letter;
  });
  return {
    letters: own,
    hyphen: null,
    before: letters.slice(0, first),
    behind: letters.slice(last + 1),
    left: letters[first].place!.left,
    right: end,
    baseline: line.baseline,
  };
}

import type { FontSpec } from "./text-width/fontSpec";
import { type TextMeasurer, textWidth } from "./text-width/installedMeasurer";

/** A line may break after these; a hyphen-minus before a digit is a minus and holds. */
const BREAK_DASHES = "-\u2010\u2013";
/** After a question mark these forbid a break. */
export const CLOSING_MARKS = ")]}',-./:;!?\"\u00ab\u00bb\u2018\u2019\u201c\u201d\u00a0\u00ad\u2010\u2013";
/** Follows a dash at which an editor must not break the line. */
const NO_BREAK_AFTER_DASH = "\ufeff";

/** Chinese and Japanese have no blanks between words: a line may break at any of their characters. */
const EAST_ASIAN = /[\u2e80-\u30ff\u3400-\u9fff\uf900-\ufaff\uff01-\uffee]/;
/** No line begins with these there. */
const CLOSING_SIGNS = "、。，．・：；！？）］｝」』】〕〉》〗〙〛｠｡､｣々〻ゝゞヽヾ゛゜\u3099\u309a…‥’”)]},.:;!?%％";
/** No line ends with these there. */
const OPENING_SIGNS = "（［｛「『【〔〈《〖〘〚｟｢‘“([{";

/** In characters. */
const LONG_LINE = 1000;
const SOFT_HYPHEN = "\u00ad";
const HARD_BREAK = /\r\n|\r|\n/;
const HELD_HYPHEN = "\u2011";
const HELD_SOFT_HYPHEN = "\u2060";

/** Measures a piece of a text by the offset at which it starts, so that styled runs can be found. */
export type RunMeasurer = (text: string, offset: number) => number;

/** The text between its hard breaks; an empty text is one empty line. */
export function hardLines(text: string): string[] {
  return text.split(HARD_BREAK);
}

/** A soft hyphen is only drawn at the end of a line. */
function visibleSoftHyphen(text: string): string {
  return text.endsWith(SOFT_HYPHEN) ? `${text.slice(0, -1)}-` : text;
}

/**
 * Breaks a text into lines no wider than the limit: at spaces, after dashes, soft hyphens and question marks, and
 * inside a word only where it is wider than a whole line. A limit of 0 or less breaks at hard breaks only.
 */
export function wrapText(
  text: string,
  limit: number,
  font: FontSpec,
  measure: TextMeasurer = textWidth,
  measureRun?: RunMeasurer | null,
): string[] {
  const fits = (piece: string, offset: number) => {
    const shown = visibleSoftHyphen(piece);
    return (measureRun ? measureRun(shown, offset) : measure(shown, font)) <= limit;
  };
  const lines: string[] = [];
  let offset = 0;
  for (const paragraph of hardLines(text)) {
    if (limit <= 0 || fits(paragraph, offset)) lines.push(paragraph);
    else wrapParagraph(paragraph, offset, fits, lines);
    offset += paragraph.length;
    offset += text.startsWith("\r\n", offset) ? 2 : 1;
  }
  return lines;
}

type FitTest = (text: string, offset: number) => boolean;

/** What stays whole on a line, with the blank before it. */
interface Unit {
  readonly text: string;
  readonly offset: number;
  readonly blank: "" | " ";
}

function unitsOf(paragraph: string, paragraphOffset: number, fits: FitTest): Unit[] {
  let wordOffset = paragraphOffset;
  return paragraph.split(" ").flatMap((word) => {
    const start = wordOffset;
    let offset = start;
    wordOffset += word.length + 1;
    return fitUnits(word, (piece, within) => fits(piece, start + within)).map((text): Unit => {
      const unit: Unit = { text, offset, blank: offset === start && start > paragraphOffset ? " " : "" };
      offset += text.length;
      return unit;
    });
  });
}

function wrapParagraph(paragraph: string, paragraphOffset: number, fits: FitTest, lines: string[]): void {
  const units = unitsOf(paragraph, paragraphOffset, fits);
  let line = "";
  let lineOffset = paragraphOffset;
  // In a tiny font a line holds a million words: measured after each of them, it would take days.
  // So the steps double until one is too long, and halve from then on.
  let atOnce = 1;
  let isNearEnd = false;
  for (let next = 0; next < units.length; ) {
    const count = line.length < LONG_LINE ? 1 : atOnce;
    const taken = units.slice(next, next + count);
    const candidate = line + taken.map(({ blank, text }) => blank + text).join("");
    const { text, offset } = taken[0]!;
    if ((count === 1 && text === "") || fits(withoutTrailingSpaces(candidate), lineOffset)) {
      line = candidate;
      next += count;
      atOnce = isNearEnd ? Math.ceil(count / 2) : 2 * count;
      continue;
    }
    if (count > 1) {
      isNearEnd = true;
      atOnce = Math.floor(count / 2);
      continue;
    }
    const finished = withoutTrailingSpaces(line);
    if (finished !== "") lines.push(visibleSoftHyphen(finished));
    const cut = cutToFit(text, offset, fits, lines);
    line = text.slice(cut);
    lineOffset = offset + cut;
    atOnce = 1;
    isNearEnd = false;
    next++;
  }
  lines.push(line);
}

/** Gives lines of their own to the parts of a unit that is wider than a line, all but the last; says where that begins. */
function cutToFit(unit: string, offset: number, fits: FitTest, lines: string[]): number {
  // Measured whole first: the hyphen shown at the end of a part can make the part wider than the whole.
  if (fits(unit, offset)) return 0;
  let start = 0;
  for (;;) {
    const rest = unit.slice(start);
    const length = longestFittingPrefix(rest, (prefix) => fits(prefix, offset + start));
    if (length >= rest.length) return start;
    const cut = eastAsianBreak(rest, length);
    lines.push(rest.slice(0, cut));
    start += cut;
  }
}

/** The last place up to the given one at which Chinese and Japanese may be broken; the given one where there is none. */
function eastAsianBreak(text: string, last: number): number {
  for (let cut = last; cut > 0; cut--) {
    const [before, after] = [text[cut - 1], text[cut]];
    const isBetweenWords = (EAST_ASIAN.test(before) || EAST_ASIAN.test(after)) && !isWithinLetter(text, cut);
    if (isBetweenWords && !OPENING_SIGNS.includes(before) && !CLOSING_SIGNS.includes(after)) return cut;
  }
  return last;
}

function withoutTrailingSpaces(text: string): string {
  let end = text.length;
  while (text[end - 1] === " ") end--;
  return text.slice(0, end);
}

/** At least one character, so that wrapping always ends; the widths must grow with the length. */
export function longestFittingPrefix(text: string, fits: (prefix: string) => boolean): number {
  let good = 0;
  let probe = 1;
  while (probe < text.length && fits(text.slice(0, probe))) {
    good = probe;
    probe = Math.min(2 * probe, text.length);
  }
  if (probe >= text.length && fits(text)) return text.length;
  while (probe - good > 1) {
    const middle = Math.floor((good + probe) / 2);
    if (fits(text.slice(0, middle))) good = middle;
    else probe = middle;
  }
  let length = Math.max(good, 1);
  while (length > 1 && isWithinLetter(text, length)) length--;
  while (isWithinLetter(text, length)) length++;
  return length;
}

/** Whether a cut there would part a letter from its marks, or split a character. */
function isWithinLetter(text: string, cut: number): boolean {
  const next = text.codePointAt(cut);
  if (next === undefined) return false;
  return (
    /[\ud800-\udbff\u200d]/.test(text[cut - 1]) || /[\p{M}\p{Emoji_Modifier}\u200d]/u.test(String.fromCodePoint(next))
  );
}

/** The parts of a word between which a line may break. */
export function breakPieces(word: string): string[] {
  const pieces: string[] = [];
  let start = 0;
  for (let next = 1; next < word.length; next++) {
    if (!breaksBetween(word[next - 1], word[next])) continue;
    pieces.push(word.slice(start, next));
    start = next;
  }
  return [...pieces, word.slice(start)];
}

function breaksBetween(char: string, next: string): boolean {
  if (char === "?") return !CLOSING_MARKS.includes(next);
  if (!endsInBreak(char) || endsInBreak(next)) return false;
  return char !== "-" || !/[0-9]/.test(next);
}

function endsInBreak(text: string): boolean {
  const last = text.slice(-1);
  return last !== "" && (last === SOFT_HYPHEN || BREAK_DASHES.includes(last));
}

/** The pieces of a word, those gathered that dashes and soft hyphens hold together. */
function compoundGroups(word: string): string[][] {
  const groups: string[][] = [[]];
  for (const piece of breakPieces(word)) {
    groups[groups.length - 1].push(piece);
    if (!endsInBreak(piece)) groups.push([]);
  }
  return groups.filter((group) => group.length > 0);
}

/** What is kept whole while it fits on a line: compounds where they do, else their pieces. */
function fitUnits(word: string, fits: (text: string, offset: number) => boolean): string[] {
  let offset = 0;
  return compoundGroups(word).flatMap((group) => {
    const whole = group.join("");
    const start = offset;
    offset += whole.length;
    return group.length > 1 && fits(whole, start) ? [whole] : group;
  });
}

/** Marks the dashes of compounds that fit on a line, for an editor that would break at each of them. */
export function keepFittingCompounds(
  text: string,
  limit: number,
  font: FontSpec,
  measure: TextMeasurer = textWidth,
): string {
  if (limit <= 0 || !/[-\u00ad\u2010\u2013]/.test(text)) return text;
  const hold = (group: readonly string[]) => {
    const fits = group.length > 1 && measure(visibleSoftHyphen(group.join("")), font) <= limit;
    return fits ? [...group.slice(0, -1).map(holdFinalDash), group[group.length - 1]] : group;
  };
  return text
    .split(/(\r\n|\r|\n| )/)
    .map((token) => compoundGroups(token).flatMap(hold).join(""))
    .join("");
}

function holdFinalDash(piece: string): string {
  if (piece.endsWith("-")) return piece.slice(0, -1) + HELD_HYPHEN;
  if (piece.endsWith(SOFT_HYPHEN)) return piece.slice(0, -1) + HELD_SOFT_HYPHEN;
  return piece + NO_BREAK_AFTER_DASH;
}

/** Takes the marks of `keepFittingCompounds` out again. */
export function restoreDashes(text: string): string {
  return text
    .replaceAll(HELD_HYPHEN, "-")
    .replaceAll(HELD_SOFT_HYPHEN, SOFT_HYPHEN)
    .replaceAll(NO_BREAK_AFTER_DASH, "");
}

import { type BidiClass, bidiClassOf } from "@quorvel/core/bidi/text-order/bidiClass";
import { bidiLevels } from "@quorvel/core/bidi/text-order/levels";
import { mirrorText } from "@quorvel/core/bidi/text-order/mirror";
import { visualOrder } from "@quorvel/core/bidi/text-order/order";
import { joinAcrossPieces } from "@quorvel/fonts/arabic/shaping/shapeArabic";

/** A part of one run whose characters all have the same embedding level; odd levels run right to left. */
export interface SpanPiece {
  /** The run's place in its line. */
  readonly run: number;
  readonly text: string;
  readonly level: number;
}

export interface BidiPiece extends SpanPiece {
  /** The text with what it takes to draw it by itself as it looks in its line: joiners and direction controls. */
  readonly marked: string;
  /** What copying has to give where the glyphs alone would tell it wrong; null where they don't. */
  readonly copied: string | null;
}

const DIRECTION_CONTROLS = /[\u202a-\u202e\u2066-\u2069]/g;
const FORCE_LEFT_TO_RIGHT = "\u202d";
const FORCE_RIGHT_TO_LEFT = "\u202e";
const EMBED_RIGHT_TO_LEFT = "\u202b";
const POP = "\u202c";
const LEFT_TO_RIGHT_MARK = "\u200e";
const RIGHT_TO_LEFT_MARK = "\u200f";

/** In the order of the text. */
function levelPieces(texts: readonly string[], rightToLeft: boolean): SpanPiece[] {
  const chars = texts.map((text) => [...text]);
  const codePoints = chars.flat().map((char) => char.codePointAt(0) as number);
  const levels = bidiLevels(codePoints.map(bidiClassOf), rightToLeft ? 1 : 0, { codePoints });
  const pieces: { run: number; text: string; level: number }[] = [];
  let at = 0;
  for (const [run, runChars] of chars.entries()) {
    for (const char of runChars) {
      const level = levels[at++];
      const last = pieces.at(-1);
      if (last?.run === run && last.level === level) last.text += char;
      else pieces.push({ run, text: char, level });
    }
  }
  return pieces;
}

/** The pieces of a line from left to right, for a canvas that shapes and orders each of them itself. */
export function visualSpanRuns(spans: readonly { readonly text: string }[], direction: "ltr" | "rtl"): SpanPiece[] {
  const pieces = levelPieces(
    spans.map(({ text }) => text),
    direction === "rtl",
  );
  // A style may change within a word.
  const joined = joinAcrossPieces(pieces.map(({ text }) => text));
  return visualOrder(pieces.map(({ level }) => level)).map((index) => ({ ...pieces[index], text: joined[index] }));
}

/**
 * The pieces of a line in the order of the text, those that run right to left cut into words, blanks and signs: each is
 * placed by itself, so that the words of the content stand in the order in which they are read.
 */
export function bidiPieces(texts: readonly string[], rightToLeft: boolean): BidiPiece[] {
  const pieces = levelPieces(texts, rightToLeft)
    .map((piece) => ({ ...piece, text: piece.text.replace(DIRECTION_CONTROLS, "") }))
    .filter(({ text }) => text !== "");
  const joined = joinAcrossPieces(pieces.map(({ text }) => text));
  return pieces.flatMap(({ run, level }, index) => {
    const text = joined[index];
    const before = pieces[index - 1]?.level ?? 0;
    if (level === 0 && before > 0) {
      return partsAfterRightToLeft(text).map((part) => ({ run, level, marked: part.text, ...part }));
    }
    if (level % 2 === 0) return [{ run, level, text, marked: markedAlone(text, level), copied: null }];
    return (text.match(WORDS_AND_SIGNS) ?? []).map((part, place) => {
      const copied = copiedSign(part, place === 0 && before > level);
      return { run, level, text: part, marked: markedAlone(part, level), copied };
    });
  });
}

/** Readers copy the blanks and signs after a right-to-left word as a part of it, in front. The mark keeps them behind. */
function partsAfterRightToLeft(text: string): Pick<BidiPiece, "text" | "copied">[] {
  const [signs] = text.match(/^[^\p{L}\p{N}]*/u)!;
  const parts = [
    { text: signs, copied: LEFT_TO_RIGHT_MARK + signs },
    { text: text.slice(signs.length), copied: null },
  ];
  return parts.filter((part) => part.text !== "");
}

const WORDS_AND_SIGNS = /\s+|[\p{L}\p{M}\p{N}\u200c\u200d]+|./gsu;
const LEFT_TO_RIGHT: ReadonlySet<BidiClass> = new Set(["L", "EN", "AN"]);
const RIGHT_TO_LEFT: ReadonlySet<BidiClass> = new Set(["R", "AL"]);
const NUMBER_SIGNS: ReadonlySet<BidiClass> = new Set(["ES", "ET", "CS"]);

function classesOf(text: string): BidiClass[] {
  return Array.from(text, (char) => bidiClassOf(char.codePointAt(0) as number));
}

/** What it takes to draw a piece without its line round it. */
function markedAlone(text: string, level: number): string {
  const classes = classesOf(text);
  const holds = (set: ReadonlySet<BidiClass>) => classes.some((name) => set.has(name));
  if (level % 2 === 0) return holds(RIGHT_TO_LEFT) ? FORCE_LEFT_TO_RIGHT + text + POP : text;
  if (holds(LEFT_TO_RIGHT)) return FORCE_RIGHT_TO_LEFT + text + POP;
  return holds(RIGHT_TO_LEFT) || /^[\s\u200d]*$/.test(text) ? text : EMBED_RIGHT_TO_LEFT + text + POP;
}

/**
 * What a sign or blank among right-to-left words is copied as; null where its glyph tells it right. Readers take
 * brackets as they are drawn, and numbers and Latin words together with the signs and blanks beside them. The marks keep
 * them apart.
 */
function copiedSign(text: string, isAfterNumber: boolean): string | null {
  const classes = classesOf(text);
  if (classes.some((name) => RIGHT_TO_LEFT.has(name) || LEFT_TO_RIGHT.has(name))) return null;
  const isSeparate = /\p{P}/u.test(text) || classes.some((name) => NUMBER_SIGNS.has(name));
  const copied = (isSeparate ? RIGHT_TO_LEFT_MARK : "") + text + (isAfterNumber ? RIGHT_TO_LEFT_MARK : "");
  return copied === mirrorText(text) ? null : copied;
}

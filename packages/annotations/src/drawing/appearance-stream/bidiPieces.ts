import { type BidiClass, bidiClassOf, bidiLevels, visualOrder } from "@quorvel/core/bidi/text-order";
import { joinAcrossPieces } from "@quorvel/fonts/arabic/shaping";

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
  return visualOrder(pieces.map(({ level }) => level)).map((index) => pieces[index]);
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
  // In lines that run left to right, readers copy numbers among right-to-left words, and the signs beside them, as drawn.
  const ordersSigns = rightToLeft || pieces.every(({ level }) => level < 2);
  return pieces.flatMap(({ run, level }, index) => {
    const text = joined[index];
    const turnsBack = level === 0 && index > 0 && pieces[index - 1].level > 0;
    if (turnsBack) return partsAfterRightToLeft(text).map((part) => ({ run, level, marked: part.text, ...part }));
    const parts = level % 2 === 1 ? (text.match(WORDS_AND_SIGNS) ?? []) : [text];
    return parts.map((part) => {
      const { marked, copied } = drawnAlone(part, level);
      return { run, level, text: part, marked, copied: ordersSigns ? copied : null };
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

/** How a piece is drawn and copied without its line round it. */
function drawnAlone(text: string, level: number): Pick<BidiPiece, "marked" | "copied"> {
  const classes = Array.from(text, (char) => bidiClassOf(char.codePointAt(0) as number));
  const holds = (set: ReadonlySet<BidiClass>) => classes.some((name) => set.has(name));
  const isBlank = /^[\s\u200d]*$/.test(text);
  // Readers order what they copy by direction too. The mark keeps blanks and brackets on their side of numbers.
  const copied = level > 0 && !isBlank ? RIGHT_TO_LEFT_MARK + text : null;
  if (level % 2 === 0) return { marked: holds(RIGHT_TO_LEFT) ? FORCE_LEFT_TO_RIGHT + text + POP : text, copied };
  if (holds(LEFT_TO_RIGHT)) return { marked: FORCE_RIGHT_TO_LEFT + text + POP, copied: null };
  if (holds(RIGHT_TO_LEFT) || isBlank) return { marked: text, copied: null };
  return { marked: EMBED_RIGHT_TO_LEFT + text + POP, copied };
}

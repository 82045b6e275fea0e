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
}

const DIRECTION_CONTROLS = /[\u202a-\u202e\u2066-\u2069]/g;
const POP = "\u202c";
const OVERRIDE = { leftToRight: "\u202d", rightToLeft: "\u202e" } as const;
/** Begins the marked text of a piece that only brackets and signs make up. */
export const EMBED_RIGHT_TO_LEFT = "\u202b";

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
 * The pieces of a line in the order of the text, those that run right to left cut into words, blanks and brackets: each
 * is placed by itself, so that the words of the content stand in the order in which they are read.
 */
export function bidiPieces(texts: readonly string[], rightToLeft: boolean): BidiPiece[] {
  const pieces = levelPieces(texts, rightToLeft)
    .map((piece) => ({ ...piece, text: piece.text.replace(DIRECTION_CONTROLS, "") }))
    .filter(({ text }) => text !== "");
  const joined = joinAcrossPieces(pieces.map(({ text }) => text));
  return pieces.flatMap(({ run, level }, index) =>
    partsOf(joined[index], level).map((text) => ({ run, level, text, marked: wrapDirectionControls(text, level) })),
  );
}

const BRACKETS = String.raw`()\[\]{}<>\u00ab\u00bb\u2039\u203a\u2045\u2046\u207d\u207e\u208d\u208e\u2329\u232a\u3008\u3009`;
const PARTS = new RegExp(String.raw`\s+|[${BRACKETS}]|[^\s${BRACKETS}]+`, "g");

function partsOf(text: string, level: number): string[] {
  return level % 2 === 1 ? (text.match(PARTS) ?? []) : [text];
}

const LEFT_TO_RIGHT: ReadonlySet<BidiClass> = new Set(["L", "EN", "AN"]);
const RIGHT_TO_LEFT: ReadonlySet<BidiClass> = new Set(["R", "AL"]);

/** Forces onto a text the direction of its level, where its own characters wouldn't give it that. */
function wrapDirectionControls(text: string, level: number): string {
  const classes = Array.from(text, (char) => bidiClassOf(char.codePointAt(0) as number));
  const holds = (set: ReadonlySet<BidiClass>) => classes.some((name) => set.has(name));
  if (level % 2 === 0) return holds(RIGHT_TO_LEFT) ? OVERRIDE.leftToRight + text + POP : text;
  if (holds(LEFT_TO_RIGHT)) return OVERRIDE.rightToLeft + text + POP;
  return holds(RIGHT_TO_LEFT) || /^[\s\u200d]*$/.test(text) ? text : EMBED_RIGHT_TO_LEFT + text + POP;
}

import { bidiClassOf } from "@quorvel/core/bidi/text-order/bidiClass";
import { bidiLevels } from "@quorvel/core/bidi/text-order/levels";
import { mirrorText } from "@quorvel/core/bidi/text-order/mirror";
import { visualOrder } from "@quorvel/core/bidi/text-order/order";
import type { Direction } from "./editDirection";

/** A word of a line with the blanks behind it. */
export interface VisualPiece {
  /** In the line as it is drawn. */
  readonly start: number;
  readonly text: string;
  /** The places in the piece of signs that are drawn mirrored. */
  readonly mirrors: readonly number[];
}

/** A line from left to right, as it is drawn. */
export interface VisualLine {
  readonly drawn: string;
  readonly mirrors: readonly number[];
  /** In the order in which they are read. */
  readonly pieces: readonly VisualPiece[];
}

/** In UTF-16 units. */
export const MAX_LINE_LENGTH = 2000;

interface DrawnLine {
  readonly drawn: string;
  readonly mirrors: readonly number[];
  /** For each character that is drawn its place in the text. */
  readonly order: readonly number[];
}

function drawnLine(text: string, direction: Direction): DrawnLine {
  const codes = Array.from({ length: text.length }, (_, index) => text.charCodeAt(index));
  const levels = bidiLevels(codes.map(bidiClassOf), direction === "rtl" ? 1 : 0, { codePoints: codes });
  const order = visualOrder(levels);
  const units = order.map((index) => (levels[index] % 2 === 1 ? mirrorText(text[index]) : text[index]));
  const mirrors = [...units.keys()].filter((place) => units[place] !== text[order[place]]);
  // Characters of two units were turned round with the rest.
  const drawn = units.join("").replace(/([\udc00-\udfff])([\ud800-\udbff])/g, "$2$1");
  return { drawn, mirrors, order };
}

/** A line in the order in which it is drawn, or back in that in which it is read. Very long ones stay as they are. */
export function reorderLine(text: string, direction: Direction): string {
  return text.length > MAX_LINE_LENGTH ? text : drawnLine(text, direction).drawn;
}

/** As `reorderLine`, null where the way back gives another text. */
export function reversibleReorder(text: string, direction: Direction): string | null {
  if (text.length > MAX_LINE_LENGTH) return null;
  const reordered = reorderLine(text, direction);
  return reorderLine(reordered, direction) === text ? reordered : null;
}

/** Null for very long lines. */
export function visualPieces(text: string, direction: Direction): VisualLine | null {
  if (text.length > MAX_LINE_LENGTH) return null;
  const { drawn, mirrors, order } = drawnLine(text, direction);
  const words = Array.from(drawn.matchAll(/\S+/g), ({ index, 0: word }) => {
    return { index, first: order.slice(index, index + word.length).reduce((a, b) => Math.min(a, b)) };
  });
  const pieces = words.map(({ index, first }, at) => {
    const start = at === 0 ? 0 : index;
    const end = words[at + 1]?.index ?? drawn.length;
    const own = mirrors.filter((place) => place >= start && place < end).map((place) => place - start);
    return { first, piece: { start, text: drawn.slice(start, end), mirrors: own } };
  });
  return { drawn, mirrors, pieces: pieces.sort((a, b) => a.first - b.first).map(({ piece }) => piece) };
}

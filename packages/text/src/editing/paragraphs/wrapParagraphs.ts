import type { TextStyle } from "@quorvel/editing/content/objects/text-runs/textStyle";
import { type ListItem, parseListItem } from "../lists";

export interface ParagraphLayout {
  /** Infinite for lines of any length. */
  readonly width: number;
  /** The box in which lines of any length are placed; as wide as the longest without it. */
  readonly boxWidth?: number;
  readonly size: number;
  /** As a multiple of the size. */
  readonly lineSpacing: number;
  readonly align: TextStyle["align"];
  readonly justify?: boolean;
  /** How much further in the first line of the text begins. */
  readonly indent?: number;
  readonly measure: (text: string) => number;
}

/** A line of a laid-out text. */
export interface WrappedLine {
  readonly text: string;
  readonly width: number;
  /** From the left edge of the box. */
  readonly x: number;
  /** How far its baseline lies below the first one. */
  readonly drop: number;
  /** What is added to each space of a justified line. */
  readonly extra?: number;
}

interface BrokenLine {
  readonly text: string;
  readonly width: number;
  readonly indent: number;
  /** The last one of its paragraph. */
  readonly isLast: boolean;
}

/** A list item's text hangs beside its marker. */
interface Indents {
  readonly first: number;
  readonly rest: number;
}

const LEVEL_INDENT = 1.5;
/** Measured widths are rounded, so that text that just fits may seem to be wider. */
const ROOM_FACTOR = 1.01;
const ROOM_ALLOWANCE = 0.25;
const LEAST_EXTRA = 0.01;
/** As a multiple of the size: a line with wider gaps is left ragged. */
export const MOST_EXTRA = 1.5;

/** Breaks a text into lines and places them in their box. */
export function wrapParagraphs(text: string, layout: ParagraphLayout): WrappedLine[] {
  const { width, size, lineSpacing, align, measure } = layout;
  const lines = text
    .split(/\r?\n/)
    .flatMap((paragraph, index) => breakParagraph(paragraph, layout, index === 0 ? (layout.indent ?? 0) : 0));
  const reach = ({ width, indent }: BrokenLine) => width + indent;
  const boxWidth = Number.isFinite(width) ? width : (layout.boxWidth ?? Math.max(0, ...lines.map(reach)));
  const isJustified = layout.justify === true && align === "left" && Number.isFinite(width);
  const fullWidth = Math.max(width, ...lines.filter(({ isLast }) => !isLast).map(reach));
  return lines.map((line, index): WrappedLine => {
    const { text, indent } = line;
    const drop = index * size * lineSpacing;
    const spaces = text.split(" ").length - 1;
    const extra = isJustified && !line.isLast && spaces > 0 ? (fullWidth - indent - line.width) / spaces : 0;
    if (extra > LEAST_EXTRA && extra < MOST_EXTRA * size) {
      return { text, width: fullWidth - indent, x: indent, drop, extra };
    }
    const free = boxWidth - measure(text);
    return { text, width: line.width, x: align === "left" ? indent : align === "right" ? free : free / 2, drop };
  });
}

function listIndent({ level, marker }: ListItem, { size, measure }: ParagraphLayout): Indents {
  const first = level * size * LEVEL_INDENT;
  return { first, rest: first + measure(`${marker} `) };
}

function breakParagraph(paragraph: string, layout: ParagraphLayout, indent: number): BrokenLine[] {
  const { measure } = layout;
  const item = parseListItem(paragraph);
  const { first, rest } = item ? listIndent(item, layout) : { first: indent, rest: 0 };
  const room = layout.width * ROOM_FACTOR + ROOM_ALLOWANCE;
  const lines: string[] = [];
  const fits = (text: string) => measure(text) <= room - (lines.length === 0 ? first : rest);
  let line = "";
  for (const word of paragraph.split(/ +/).filter(Boolean)) {
    const longer = line === "" ? word : `${line} ${word}`;
    if (fits(longer)) {
      line = longer;
    } else if (line !== "") {
      lines.push(line);
      line = word;
    } else {
      line = word;
      for (let piece = wordStart(line, fits); piece.length < line.length; piece = wordStart(line, fits)) {
        lines.push(piece);
        line = line.slice(piece.length);
      }
    }
  }
  return [...lines, line].map((text, index, all) => {
    return { text, width: measure(text), indent: index === 0 ? first : rest, isLast: index === all.length - 1 };
  });
}

/** As much of a word as fits, at least its first character. */
function wordStart(word: string, fits: (text: string) => boolean): string {
  let start = "";
  for (const character of word) {
    if (start !== "" && !fits(start + character)) break;
    start += character;
  }
  return start;
}

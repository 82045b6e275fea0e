/** Arranges what fields show and writes it down. */
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { wrapText } from "@quorvel/fonts/measuring/lineBreaking";
import { CHECK, type FieldMark, type FieldText, fillOperator } from "./fieldLooks";
import { placedNumbers } from "./placementMatrix";

/** A font for the texts of fields. */
export interface LetterFont {
  has(character: string): boolean;
  width(text: string, size: number): number;
  /** The operand that shows a text. */
  encoded(text: string): string;
}

/** A text with a size, broken into the lines that are drawn. */
export type FieldLines = Omit<FieldText, "size" | "font"> & { readonly size: number };

const SIDE_ROOM = 2;
const [MIN_SIZE, USUAL_SIZE] = [4, 12];
const LINE_HEIGHT = 1.2;

/** From the baseline to the middle of a line, as a part of the font's size. */
const MIDDLE = 0.4;

/** Of the lines of a list, which stand closer. */
const LIST = { height: 1.1, ascent: 0.9, descent: 0.2 };
const SIGN_HEIGHT = 0.7;

const CHOSEN_GROUND = [0.6, 0.757, 0.855];

/** `width` measures with the font that the text is drawn with. */
export function arrangeFieldText(text: FieldText, width: LetterFont["width"]): FieldLines {
  const { kind, lines, rect, border, cells, size: wanted, align } = text;
  const room = { width: rectWidth(rect) - 2 * (border + SIDE_ROOM), height: rectHeight(rect) - 2 * border };
  if (kind === "text") return { ...text, ...wrapped(lines.join("\n"), room, wanted, width) };
  if (kind === "list") return { ...text, size: wanted ?? USUAL_SIZE };
  const widest = width(lines[0], 1);
  const fitting = cells > 0 ? (rectWidth(rect) - 2 * border) / cells : room.width / Math.max(widest, 1e-6);
  const largest = Math.max(Math.min(room.height / LINE_HEIGHT, fitting), MIN_SIZE);
  const size = wanted ?? Math.floor(10 * largest) / 10;
  // A caption that is too wide for its button gets smaller.
  const isTooWide = align === "centre" && cells === 0 && size * widest > room.width;
  return { ...text, size: isTooWide ? Math.max(fitting, 1) : size };
}

/** Made smaller until all lines are seen. */
function wrapped(
  text: string,
  room: { width: number; height: number },
  wanted: number | null,
  width: LetterFont["width"],
) {
  const linesAt = (size: number) =>
    wrapText(text, room.width, { family: "Helvetica", size }, (piece, font) => width(piece, font.size));
  let size = wanted ?? USUAL_SIZE;
  while (size > MIN_SIZE && linesAt(size).length * size * LINE_HEIGHT > room.height) size -= 0.5;
  return { lines: linesAt(size), size };
}

/** Draws a text with a font that has its letters. */
export function textContent(text: FieldLines, font: LetterFont, name: string): string {
  const { kind, lines, rect, border, size, align, colour, cells, chosen } = text;
  const top = rect.y2 - border;
  const baseline = (index: number) => {
    if (kind === "line") return (rect.y1 + rect.y2) / 2 - MIDDLE * size;
    return kind === "list"
      ? top - (LIST.ascent + index * LIST.height) * size
      : top - SIDE_ROOM - (1 + index * LINE_HEIGHT) * size;
  };
  const drawn = lines.map((line, index) => {
    if (cells > 0) return lettersInCells(line, text, baseline(index), font);
    const free = rectWidth(rect) - font.width(line, size);
    const x = rect.x1 + { left: border + SIDE_ROOM, centre: free / 2, right: free - border - SIDE_ROOM }[align];
    return shownAt(x, baseline(index), font.encoded(line));
  });
  const inner = rectWidth(rect) - 2 * border;
  const grounds = [...chosen].map((index) => {
    const y = baseline(index) - LIST.descent * size;
    return `${fillOperator(CHOSEN_GROUND)} ${placedNumbers([rect.x1 + border, y, inner, LIST.height * size])} re f\n`;
  });
  const clip = `${placedNumbers([rect.x1 + border, rect.y1 + border, inner, rectHeight(rect) - 2 * border])} re W n`;
  return `${clip}\n${grounds.join("")}BT ${fillOperator(colour)} /${name} ${placedNumbers([size])} Tf ${drawn.join(" ")} ET`;
}

function shownAt(x: number, y: number, operand: string): string {
  return `1 0 0 1 ${placedNumbers([x, y])} Tm ${operand} Tj`;
}

function lettersInCells(line: string, { rect, border, align, cells, size }: FieldLines, y: number, font: LetterFont) {
  const cell = (rectWidth(rect) - 2 * border) / cells;
  const letters = [...line].slice(0, cells);
  const free = cells - letters.length;
  const first = { left: 0, centre: free / 2, right: free }[align];
  const drawn = letters.map((letter, index) => {
    const x = rect.x1 + border + (first + index) * cell + (cell - font.width(letter, size)) / 2;
    return shownAt(x, y, font.encoded(letter));
  });
  return drawn.join(" ");
}

/** Draws a sign with the font of signs. */
export function markContent(
  { rect, code, size, colour }: FieldMark,
  signs: LetterFont & { characterOf(code: number): string | undefined },
  name: string,
): string {
  const sign = signs.characterOf(code) ?? signs.characterOf(CHECK.charCodeAt(0))!;
  const [width, height] = [rectWidth(rect), rectHeight(rect)];
  const largest = Math.min(0.8 * height, (0.9 * width) / signs.width(sign, 1));
  const drawn = Math.min(size ?? largest, largest);
  const x = rect.x1 + (width - signs.width(sign, drawn)) / 2;
  const y = rect.y1 + (height - SIGN_HEIGHT * drawn) / 2;
  return `BT ${fillOperator(colour)} /${name} ${placedNumbers([drawn])} Tf ${placedNumbers([x, y])} Td ${signs.encoded(sign)} Tj ET`;
}

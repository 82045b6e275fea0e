/** A simple look for form fields that a file gives none, so that what was filled in shows. */
import { type Rect, rectHeight, rectWidth } from "@quorvel/core/geometry";
import { wrapText } from "@quorvel/fonts/measuring/lineBreaking";
import { PDFArray, type PDFDict, PDFNumber, type PDFObject } from "@quorvel/pdf/library/pdfLibrary";
import { arrayEntry, dictEntry, inheritedEntry, nameOrText, textEntry } from "../../frame";
import type { StandardFont } from "../pageDrawing";
import { placedNumbers } from "./placement";

/** A text in a field, which may need more letters than the standard fonts have. */
export interface FieldLines {
  /** More than one only where the field takes several. */
  readonly lines: readonly string[];
  readonly rect: Rect;
  readonly size: number;
  readonly align: "left" | "centre" | "right";
  /** The operands of its colour: grey, RGB or CMYK. */
  readonly colour: readonly number[];
  /** Of equal width, for one letter each. */
  readonly cells?: number;
}

export interface FieldLook {
  /** The operators of the background and the border. */
  readonly box: string;
  readonly text: FieldLines | null;
  readonly mark: FieldMark | null;
}

/** A sign that shows that a box is checked. */
export interface FieldMark {
  readonly rect: Rect;
  /** As a code of the font of signs. */
  readonly code: number;
  readonly size: number | null;
  readonly colour: readonly number[];
}

const [MULTILINE, PASSWORD, RADIO, PUSH_BUTTON, COMB] = [4096, 8192, 32_768, 65_536, 16_777_216];
const OFF = "Off";

const MAX_TEXT_CHARACTERS = 2000;
const MAX_CAPTION_CHARACTERS = 200;
const MAX_APPEARANCE_CHARACTERS = 512;
const [MIN_SIZE, MAX_FITTING_SIZE, MAX_SIZE] = [4, 12, 200];
const SIDE_ROOM = 2;
const FLATTENED_LINE_HEIGHT = 1.2;

/** The height of capital letters and of signs, as parts of the font's size. */
const CAPITAL_HEIGHT = 0.72;
const MARK_HEIGHT = 0.7;

const [CHECK, DISC] = ["4", "l"];

export function fieldType(widget: PDFDict): string | null {
  return nameOrText(inheritedEntry(widget, "FT"));
}

/** Null when there is nothing to draw. */
export function flatFieldLook(widget: PDFDict, rect: Rect): FieldLook | null {
  if (!(rectWidth(rect) > 0 && rectHeight(rect) > 0)) return null;
  const type = fieldType(widget);
  const look = { box: boxOperators(widget, rect), text: null, mark: null };
  if (type === "Tx" || type === "Ch") return shown({ ...look, text: valueText(widget, rect) });
  if (type !== "Btn") return null;
  const isPushButton = (flagsOf(widget) & PUSH_BUTTON) !== 0;
  return shown(isPushButton ? { ...look, text: captionText(widget, rect) } : { ...look, mark: markOf(widget, rect) });
}

function shown(look: FieldLook): FieldLook | null {
  return look.box || look.text || look.mark ? look : null;
}

function flagsOf(widget: PDFDict): number {
  return numberOf(inheritedEntry(widget, "Ff")) ?? 0;
}

function numberOf(value: PDFObject | undefined): number | null {
  return value instanceof PDFNumber && Number.isFinite(value.asNumber()) ? value.asNumber() : null;
}

/** The size and colour that a field's texts are to have. A size of 0 stands for one that fits. */
function defaultAppearance(widget: PDFDict): { readonly size: number | null; readonly colour: readonly number[] } {
  const text = nameOrText(inheritedEntry(widget, "DA")) ?? "";
  const size = Number(/([\d.]+)\s+Tf\b/.exec(text)?.[1]);
  return { size: size > 0 ? Math.min(size, MAX_SIZE) : null, colour: daColour(text) };
}

function fittingSize(rect: Rect): number {
  return Math.min(Math.max(rectHeight(rect) - 4, MIN_SIZE), MAX_FITTING_SIZE);
}

/** The colour that a default appearance fills letters with. */
export function daFill(appearance: string): string {
  return fillOperator(daColour(appearance));
}

const FILL_OPERATORS: Readonly<Record<string, number>> = { g: 1, rg: 3, k: 4 };

function daColour(appearance: string): readonly number[] {
  const words = appearance.slice(0, MAX_APPEARANCE_CHARACTERS).split(/\s+/);
  for (let index = words.length - 1; index > 0; index--) {
    const count = FILL_OPERATORS[words[index]] ?? 0;
    const numbers = words.slice(Math.max(index - count, 0), index).map((word) => (word ? Number(word) : Number.NaN));
    if (count > 0 && numbers.length === count && numbers.every(Number.isFinite)) {
      return numbers.map((number) => Math.min(Math.max(number, 0), 1));
    }
  }
  return [0];
}

export function fillOperator(colour: readonly number[]): string {
  return `${placedNumbers(colour)} ${{ 1: "g", 3: "rg" }[colour.length] ?? "k"}`;
}

function boxOperators(widget: PDFDict, { x1, y1, x2, y2 }: Rect): string {
  const looks = dictEntry(widget, "MK");
  const [background, border] = ["BG", "BC"].map((key) => (looks ? coloursOf(looks, key) : null));
  const fill = background && `${fillOperator(background)} ${placedNumbers([x1, y1, x2 - x1, y2 - y1])} re f`;
  const edge = placedNumbers([x1 + 0.5, y1 + 0.5, x2 - x1 - 1, y2 - y1 - 1]);
  const stroke = border && `${fillOperator(border).toUpperCase()} 1 w ${edge} re S`;
  return [fill, stroke].filter((operators) => operators !== null).join("\n");
}

function coloursOf(looks: PDFDict, key: string): readonly number[] | null {
  const list = arrayEntry(looks, key);
  const numbers = (list?.asArray() ?? []).map((value) => numberOf(looks.context.lookup(value)));
  const isColour = [1, 3, 4].includes(numbers.length) && numbers.every((number) => number !== null);
  return isColour ? numbers : null;
}

function valueText(widget: PDFDict, rect: Rect): FieldLines | null {
  const flags = flagsOf(widget);
  const isText = fieldType(widget) === "Tx";
  const text = isText ? (nameOrText(firstOf(inheritedEntry(widget, "V"))) ?? "") : chosenText(widget);
  if (!text.trim() || (isText && (flags & PASSWORD) !== 0)) return null;
  const { size, colour } = defaultAppearance(widget);
  const align = { 1: "centre", 2: "right" }[numberOf(inheritedEntry(widget, "Q")) ?? 0] ?? "left";
  const common = { rect, colour, align: align as FieldLines["align"] };
  const cut = text.slice(0, MAX_TEXT_CHARACTERS);
  if (isText && (flags & MULTILINE) !== 0) return { ...common, ...fittedLines(cut, rect, size) };
  const line = { ...common, lines: [cut.replace(/[\r\n\t]+/g, " ")], size: size ?? fittingSize(rect) };
  const cells = isText && (flags & COMB) !== 0 ? (numberOf(inheritedEntry(widget, "MaxLen")) ?? 0) : 0;
  return cells >= 1 ? { ...line, cells } : line;
}

function firstOf(value: PDFObject | undefined): PDFObject | undefined {
  return value instanceof PDFArray ? (value.size() > 0 ? value.lookup(0) : undefined) : value;
}

/** What a list shows for the value that is chosen in it. */
function chosenText(widget: PDFDict): string {
  const value = nameOrText(firstOf(inheritedEntry(widget, "V"))) ?? "";
  const options = inheritedEntry(widget, "Opt");
  if (!(options instanceof PDFArray)) return value;
  for (let index = 0; index < options.size(); index++) {
    const option = options.lookup(index);
    const isPair = option instanceof PDFArray && option.size() >= 2;
    if (isPair && nameOrText(option.lookup(0)) === value) return nameOrText(option.lookup(1)) ?? value;
  }
  return value;
}

/** The lines of a text, made smaller until all of them are seen. */
function fittedLines(
  text: string,
  rect: Rect,
  wanted: number | null,
): { readonly lines: readonly string[]; readonly size: number } {
  const width = rectWidth(rect) - 2 * SIDE_ROOM;
  const wrapped = (size: number) => wrapText(text.replaceAll("\t", " "), width, { family: "Helvetica", size });
  let size = wanted ?? MAX_FITTING_SIZE;
  while (size > MIN_SIZE && wrapped(size).length * size * FLATTENED_LINE_HEIGHT > rectHeight(rect)) size -= 0.5;
  return { lines: wrapped(size), size };
}

function captionText(widget: PDFDict, rect: Rect): FieldLines | null {
  const looks = dictEntry(widget, "MK");
  const caption = (looks && textEntry(looks, "CA"))?.replace(/[\r\n\t]+/g, " ").slice(0, MAX_CAPTION_CHARACTERS);
  if (!caption?.trim()) return null;
  const { size, colour } = defaultAppearance(widget);
  return { lines: [caption], rect, size: size ?? fittingSize(rect), align: "centre", colour };
}

function markOf(widget: PDFDict, rect: Rect): FieldMark | null {
  const isRadio = (flagsOf(widget) & RADIO) !== 0;
  const state = textEntry(widget, "AS");
  const value = nameOrText(inheritedEntry(widget, "V")) ?? "";
  const isOn = state !== null ? state !== OFF : !isRadio && value !== "" && value !== OFF;
  if (!isOn) return null;
  const looks = dictEntry(widget, "MK");
  const caption = (looks && textEntry(looks, "CA")) || (isRadio ? DISC : CHECK);
  return { rect, code: caption.charCodeAt(0), ...defaultAppearance(widget) };
}

/** Draws a text with a standard font, which has to have its letters. */
export function textContent(text: FieldLines, font: StandardFont, name: string): string {
  const { lines, rect, size, align, colour, cells } = text;
  const width = rectWidth(rect);
  const widest = Math.max(...lines.map((line) => font.width(line, size)));
  // A caption that is too wide for its button gets smaller.
  const shrunk = align === "centre" && widest > width - 4 ? Math.max(((width - 4) * size) / widest, 1) : size;
  const drawn = lines.map((line, index) => {
    const free = width - font.width(line, shrunk);
    const x = rect.x1 + { left: SIDE_ROOM, centre: free / 2, right: free - SIDE_ROOM }[align];
    const y =
      lines.length === 1
        ? rect.y1 + (rectHeight(rect) - CAPITAL_HEIGHT * shrunk) / 2
        : rect.y2 - shrunk * (1 + index * FLATTENED_LINE_HEIGHT);
    if (cells) return lettersInCells(line, cells, text, shrunk, y, font);
    return `1 0 0 1 ${placedNumbers([x, y])} Tm ${font.encoded(line)} Tj`;
  });
  const clip = `${placedNumbers([rect.x1, rect.y1, width, rectHeight(rect)])} re W n`;
  return `${clip}\nBT ${fillOperator(colour)} /${name} ${placedNumbers([shrunk])} Tf ${drawn.join(" ")} ET`;
}

function lettersInCells(
  line: string,
  cells: number,
  { rect, align }: FieldLines,
  size: number,
  y: number,
  font: StandardFont,
): string {
  const cell = rectWidth(rect) / cells;
  const letters = [...line].slice(0, cells);
  const first = align === "right" ? cells - letters.length : 0;
  const drawn = letters.map((letter, index) => {
    const x = rect.x1 + (first + index) * cell + (cell - font.width(letter, size)) / 2;
    return `1 0 0 1 ${placedNumbers([x, y])} Tm ${font.encoded(letter)} Tj`;
  });
  return drawn.join(" ");
}

/** Draws a sign with the font of signs. */
export function markContent({ rect, code, size, colour }: FieldMark, signs: StandardFont, name: string): string {
  const sign = signs.characterOf(code) ?? signs.characterOf(CHECK.charCodeAt(0))!;
  const [width, height] = [rectWidth(rect), rectHeight(rect)];
  const largest = Math.min(0.8 * height, (0.9 * width) / signs.width(sign, 1));
  const drawn = Math.min(size ?? largest, largest);
  const x = rect.x1 + (width - signs.width(sign, drawn)) / 2;
  const y = rect.y1 + (height - MARK_HEIGHT * drawn) / 2;
  return `BT ${fillOperator(colour)} /${name} ${placedNumbers([drawn])} Tf ${placedNumbers([x, y])} Td ${signs.encoded(sign)} Tj ET`;
}

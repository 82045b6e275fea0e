/** Text in the faces that every reader has, written with one byte a character. */
import { FACE_KEY } from "@quorvel/annotations/pdf/ownKeys";
import type { Colour, Point, Rect } from "@quorvel/core/geometry/geometry";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { PDFDict, type PDFDocument, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { standardMetrics } from "../../pages/content/font-metrics/glyphNames";
import { stringOperand } from "../stream/operations/contentOp";
import { formatPdfNumber, formatPdfString } from "../stream/operations/serializeContent";
import { freeResourceName, ownSubDictionary } from "../stream/pageContents";

export interface TextBlockOptions {
  readonly face: string;
  readonly size: number;
  readonly colour: Colour;
  /** Any value but "left" and "right" centres the lines. */
  readonly align?: string;
  readonly repeat?: boolean;
  /** Whether the lines stand in the middle of the box's height. */
  readonly vertical?: boolean;
  /** Writes the lines in place of the face, which lacks some of their letters. */
  readonly writer?: LineWriter;
}

export interface LineWriter {
  width(line: string): number;
  /** Content that shows a line from the start of its baseline. */
  shown(line: string, place: Point): string;
}

export interface EncodedText {
  readonly bytes: Uint8Array;
  /** What the bytes show. */
  readonly text: string;
  /** The letters that the face lacks, each once. */
  readonly missing: readonly string[];
}

const FACE = PDFName.of(FACE_KEY);
const SYMBOLIC_FACES: readonly string[] = ["Symbol", "ZapfDingbats"];
const QUESTION_MARK = 63;
/** Raised, lowered and circled characters: written plainly, the power in "10⁴" would make another number. */
const NEVER_PLAIN = /[\p{No}\p{Lm}]/u;

/** The height of a line and where its baseline lies, as shares of the font size. */
const LINE_HEIGHT = 1.15;
const FIRST_BASELINE = 0.85;
const CENTRED_BASELINE = 0.8;

/** The name under which a standard face can be selected in content that uses the resources. */
export function standardFaceResource({ context }: PDFDocument, resources: PDFDict, face: string): string {
  const fonts = ownSubDictionary(resources, "Font");
  const mark = PDFName.of(face.replaceAll("-", ""));
  for (const [name] of fonts.entries()) {
    const font = fonts.lookup(name);
    if (font instanceof PDFDict && font.lookup(FACE) === mark) return name.decodeText();
  }
  const font = context.obj({ Type: "Font", Subtype: "Type1", BaseFont: face });
  if (!SYMBOLIC_FACES.includes(face)) font.set(PDFName.of("Encoding"), PDFName.of("WinAnsiEncoding"));
  font.set(FACE, mark);
  const name = freeResourceName(fonts, "QwF");
  fonts.set(PDFName.of(name), context.register(font));
  return name;
}

/**
 * What a face lacks is written by its parts, as the letters of a ligature, or else becomes the character with the code of
 * the question mark.
 */
export function encodeForStandardFace(face: string, text: string): EncodedText {
  const { encoding } = standardMetrics(face);
  const missing = new Set<string>();
  const codes: number[] = [];
  const shown = inParts(text, encoding).map((character) => {
    const point = character.codePointAt(0)!;
    const isKnown = encoding.canEncodeUnicodeCodePoint(point);
    codes.push(isKnown ? encoding.encodeUnicodeCodePoint(point).code : QUESTION_MARK);
    if (isKnown) return character;
    missing.add(character);
    return questionMarkOf(encoding);
  });
  return { bytes: Uint8Array.from(codes), text: shown.join(""), missing: [...missing] };
}

function inParts(text: string, encoding: ReturnType<typeof standardMetrics>["encoding"]): string[] {
  const isKnown = (character: string) => encoding.canEncodeUnicodeCodePoint(character.codePointAt(0)!);
  return Array.from(text).flatMap((character) => {
    if (isKnown(character) || NEVER_PLAIN.test(character)) return [character];
    const parts = Array.from(character.normalize("NFKC"));
    return parts.every(isKnown) ? parts : [character];
  });
}

/** The pictures of ZapfDingbats have another sign in its place. */
function questionMarkOf(encoding: ReturnType<typeof standardMetrics>["encoding"]): string {
  if (encoding.canEncodeUnicodeCodePoint(QUESTION_MARK)) return "?";
  const points = encoding.supportedCodePoints;
  return String.fromCodePoint(points.find((point) => encoding.encodeUnicodeCodePoint(point).code === QUESTION_MARK)!);
}

/** With the kerning between its letters. */
export function standardFaceTextWidth(face: string, text: string, size: number): number {
  return standardMetrics(face).widthOfTextAtSize(encodeForStandardFace(face, text).text, size);
}

/** The width of text that is shown without kerning. */
export function standardFaceCharWidthSum(face: string, text: string, size: number): number {
  const metrics = standardMetrics(face);
  const widths = Array.from(encodeForStandardFace(face, text).text, (letter) =>
    metrics.widthOfTextAtSize(letter, size),
  );
  return widths.reduce((sum, width) => sum + width, 0);
}

export function colourOperator({ r, g, b }: Colour, stroke = false): string {
  return `${[r, g, b].map((channel) => formatPdfNumber(channel / 255)).join(" ")} ${stroke ? "RG" : "rg"}`;
}

export function wrapStandardFaceText(face: string, text: string, size: number, width: number): string[] {
  return wrapText(text, (line) => standardFaceTextWidth(face, line, size) <= width);
}

function wrapText(text: string, fits: (line: string) => boolean): string[] {
  return text.split(/\r?\n/).flatMap((paragraph) => wrapParagraph(paragraph, fits));
}

function wrapParagraph(paragraph: string, fits: (line: string) => boolean): string[] {
  const lines: string[] = [];
  let line = "";
  for (const word of paragraph.split(/\s+/).filter(Boolean)) {
    const longer = line === "" ? word : `${line} ${word}`;
    if (fits(longer)) {
      line = longer;
      continue;
    }
    if (line !== "") lines.push(line);
    const pieces = fits(word) ? [word] : brokenWord(word, fits);
    line = pieces.pop() ?? "";
    lines.push(...pieces);
  }
  return [...lines, line];
}

function brokenWord(word: string, fits: (line: string) => boolean): string[] {
  const pieces = [""];
  for (const character of word) {
    const longer = pieces[pieces.length - 1] + character;
    if (longer === character || fits(longer)) pieces[pieces.length - 1] = longer;
    else pieces.push(character);
  }
  return pieces;
}

/** Content that writes a block of lines into a box. */
export function textBlockOps(fontName: string, box: Rect, text: string, options: TextBlockOptions): string {
  const { face, colour, align, repeat = false, vertical = false, writer } = options;
  const [width, height, size] = [rectWidth(box), rectHeight(box), Math.max(1, options.size)];
  if (width <= 0 || height <= 0 || text === "") return "";
  const lineHeight = LINE_HEIGHT * size;
  const widthOf = (line: string) => writer?.width(line) ?? standardFaceTextWidth(face, line, size);
  const lines = repeat
    ? repeatedLines(text, width, Math.floor(height / lineHeight), widthOf)
    : wrapText(text, (line) => widthOf(line) <= width);
  const top = vertical
    ? box.y1 + (height + lines.length * lineHeight) / 2 - CENTRED_BASELINE * size
    : box.y2 - FIRST_BASELINE * size;
  const written = lines.map((line, index) => {
    const free = width - widthOf(line);
    const indent = repeat || align === "left" ? 0 : align === "right" ? free : free / 2;
    const [x, y] = [box.x1 + indent, top - index * lineHeight];
    if (writer) return writer.shown(line, { x, y });
    const shown = formatPdfString(stringOperand(encodeForStandardFace(face, line).bytes, true));
    return `1 0 0 1 ${[x, y].map(formatPdfNumber).join(" ")} Tm ${shown} Tj\n`;
  });
  if (writer) return `q ${boxOperator(box)} W n\n${written.join("")}Q\n`;
  const start = `q ${boxOperator(box)} W n BT /${fontName} ${formatPdfNumber(size)} Tf ${colourOperator(colour)}\n`;
  return `${start}${written.join("")}ET Q\n`;
}

/** Lines that are filled with the text again and again. */
function repeatedLines(text: string, width: number, count: number, widthOf: (unit: string) => number): string[] {
  const unit = `${text} `;
  const times = Math.max(1, Math.ceil(width / Math.max(1, widthOf(unit))) + 1);
  return Array<string>(Math.max(1, count)).fill(unit.repeat(times));
}

/** Content that fills a rectangle. */
export function filledBoxOps(rect: Rect, colour: Colour): string {
  return `q ${colourOperator(colour)} ${boxOperator(rect)} f Q\n`;
}

function boxOperator(rect: Rect): string {
  return `${[rect.x1, rect.y1, rectWidth(rect), rectHeight(rect)].map(formatPdfNumber).join(" ")} re`;
}

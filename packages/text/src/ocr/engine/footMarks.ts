import { inkComponents, inkMapOf } from "../../scan/inkMap";
import type { PixelBox, ScanPixels } from "../../scan/scanPixels";
import type { OcrBox, RecognisedBlock, RecognisedWord } from "../recognisedText";

/** What the engine may have made of a length in feet and inches. */
const MAYBE_LENGTH = /^\d{1,4}\D?[-.]?\d{1,4}(\/\d{1,2})?\D?$/;

/** Of a length that is written in inches as well. */
const MOST_INCHES = 11;

/** Anything darker is ink. */
const INK = 128;

/** As shares of the height of the digits. */
const LEAST_DIGIT = 0.75;
const MOST_MARK = 0.55;
const MOST_HYPHEN = 0.3;
const TOP = 0.25;

/** What was read in a picture, with the marks of its lengths. */
export function withFootMarks(blocks: readonly RecognisedBlock[], picture: OffscreenCanvas): RecognisedBlock[] {
  const marked = (word: RecognisedWord): RecognisedWord => {
    const { x0, y0, x1, y1 } = word.bbox;
    if (!MAYBE_LENGTH.test(word.text) || !(x1 > x0 && y1 > y0)) return word;
    return { ...word, text: withFootMark(word.text, pixelsAt(picture, word.bbox)) };
  };
  return blocks.map(({ paragraphs }) => ({
    paragraphs: paragraphs.map(({ lines }) => ({
      lines: lines.map((line) => ({ ...line, words: line.words.map(marked) })),
    })),
  }));
}

function pixelsAt(picture: OffscreenCanvas, { x0, y0, x1, y1 }: OcrBox): ScanPixels {
  return picture.getContext("2d")!.getImageData(x0, y0, Math.ceil(x1 - x0), Math.ceil(y1 - y0));
}

/**
 * A length with its marks, as 3'-0" and 11'3". The engine leaves out most of those for feet, or takes them for a 7 or a degree.
 * In the picture of the word they are plain: ink beside the digits that reaches down only half-way. Anything else stays as
 * it was read.
 */
export function withFootMark(text: string, word: ScanPixels): string {
  const [, feet, hyphen, inches, inchMark] = /^(d+)m(-?)(d+)(m{0,2})$/.exec(piecesIn(word)) ?? [];
  if (!feet || !inches) return text;
  const between = hyphen ? "(.?)[-.]" : "(.?)";
  const read = new RegExp(`^(\\d{${feet.length}})${between}([\\d/]{${inches.length}})(\\D?)$`).exec(text);
  if (!read) return text;
  const [, wholeFeet, mark, wholeInches, end] = read;
  const isWhole = String(Number(wholeInches)) === wholeInches && Number(wholeInches) <= MOST_INCHES;
  const isLength = isWhole || wholeInches!.includes("/");
  const hasInchMark = end === '"' || inchMark === "mm";
  // Angles have minutes, of one mark.
  if (!isLength || (!hasInchMark && (!hyphen || mark === "°"))) return text;
  return `${wholeFeet}'${hyphen}${wholeInches}${hasInchMark ? '"' : end}`;
}

/** What stands in a word from left to right: "d" for a digit or letter, "m" for a mark, "-" for a hyphen, else "?". */
function piecesIn(word: ScanPixels): string {
  const { width, height: rows } = word;
  const boxes = inkComponents(inkMapOf(word, { x1: 0, y1: 0, x2: width, y2: rows }, INK)).components.map(
    ({ box }) => box,
  );
  const top = Math.min(...boxes.map(({ y1 }) => y1));
  const height = Math.max(...boxes.map(({ y2 }) => y2)) - top;
  const fromLeft = boxes.toSorted((a, b) => a.x1 - b.x1);
  return fromLeft.map((box) => signOf(box, (box.y1 - top) / height, (box.y2 - top) / height)).join("");
}

function signOf({ x1, y1, x2, y2 }: PixelBox, from: number, to: number): string {
  if (to - from >= LEAST_DIGIT) return "d";
  if (from < TOP) return to <= MOST_MARK ? "m" : "?";
  return to - from <= MOST_HYPHEN && x2 - x1 > y2 - y1 ? "-" : "?";
}

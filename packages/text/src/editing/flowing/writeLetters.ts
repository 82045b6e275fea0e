/**
 * Draws letters elsewhere, each from where it is drawn in the content: so it keeps its layer, its tag and its colour. They are
 * moved by gaps alone, and every step to another line is taken back: the texts that follow stand exactly where they stood.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { transformPoint, transformVector } from "@quorvel/core/geometry/matrix";
import { roundTo } from "@quorvel/core/geometry/numbers";
import { addPoints } from "@quorvel/core/geometry/point";
import { invertIfRegular } from "@quorvel/editing/content/geometry/pathCutting";
import { keepTextAdvance } from "@quorvel/editing/content/objects/object-edits/textShows";
import { linesBefore, shownParts } from "@quorvel/editing/content/redaction/page-redaction/textRewriting";
import {
  type ContentOp,
  isStringOperand,
  type Operand,
  stringOperand,
} from "@quorvel/editing/content/stream/operations/contentOp";
import { parseContentStream } from "@quorvel/editing/content/stream/operations/parseContentStream";
import { contentBytes } from "@quorvel/editing/pages/content/streams/streamTokens";
import type { PageFonts } from "../paragraphs/pageFonts";
import type { Frame } from "../text-blocks/textFrames";
import type { Letter, LetterSource } from "./paragraphLetters";
import { otherFaceSize } from "./typedText";

export interface WrittenLetter {
  readonly letter: Letter;
  /** Along its line. */
  readonly left: number;
  /** How far its line has moved up. */
  readonly rise: number;
}

interface Drawing {
  readonly ops: readonly ContentOp[];
  readonly frame: Frame;
  readonly fonts: () => PageFonts;
}

/** In thousandths of the size: smaller gaps come from rounding. */
const LEAST_GAP = 0.02;
const STEP_DECIMALS = 5;

/** The operations that show letters in place of the one that `source` stands for. */
export function showLetters(source: LetterSource, letters: readonly WrittenLetter[], drawing: Drawing): ContentOp[] {
  const { item } = source;
  const operation = drawing.ops[item.index];
  if (letters.length === 0) return keepTextAdvance(operation, item);
  const shows = new Shows(source, drawing);
  for (const written of letters) shows.show(written);
  return [...linesBefore(operation), ...shows.finish()];
}

/** As `showLetters`, for drawing them elsewhere in the content, from the start of their line. */
export function showLettersFromLineStart(
  source: LetterSource,
  letters: readonly WrittenLetter[],
  drawing: Drawing,
): ContentOp[] {
  // The pen begins at the line's own start instead of `source.left`, so the first gap reaches from
  // there to the first letter.
  const shows = new Shows(source, drawing, lineStart(source, drawing.frame));
  for (const written of letters) shows.show(written);
  return shows.finish();
}

/**
 * Turns letters into show operations. Strings and gaps gather in `#values` until a new line,
 * another face or the end makes `#flush` write them as one operation. `#pen` is the place along
 * the line that the output has reached, pending values included. `finish` must come last, as it
 * restores the position and writes what is still pending.
 */
class Shows {
  readonly #operations: ContentOp[] = [];
  readonly #parts: readonly Operand[];
  #values: Operand[] = [];
  /** Where the next letter would stand. */
  #pen: number;
  #rise = 0;
  #step: Point | null = null;

  constructor(
    private readonly source: LetterSource,
    private readonly drawing: Drawing,
    pen = source.left,
  ) {
    this.#parts = shownParts(drawing.ops[source.item.index]);
    this.#pen = pen;
  }

  show({ letter, left, rise }: WrittenLetter): void {
    const { typed, glyph, text, width } = letter;
    // Pen and rise stay as they are, so the gap before the next letter spans this room too.
    if (glyph === null && !typed) return; // only room
    if (rise !== this.#rise) this.#goTo(left, rise);
    // After a step to a raised line the pen already stands at `left` and no gap results; back on
    // the original line it stands at the line's start, and the gap covers the whole way.
    this.#moveTo(left);
    if (typed && "use" in typed) this.#showInOtherFace(typed.use, text);
    else this.#addBytes(typed ? typed.bytes : this.#glyphBytes(glyph!));
    this.#pen = left + width;
  }

  finish(): ContentOp[] {
    if (this.#rise !== 0) this.#goTo(this.source.left, 0);
    const { ops, frame } = this.drawing;
    const { tmAfter, ctm, index } = this.source.item;
    // A show that follows without placing itself begins at the pen, so the pen has to end where
    // the replaced operation left it.
    if (isPenUsed(ops, index)) this.#moveTo(alongLine(frame, transformPoint(ctm, { x: tmAfter[4], y: tmAfter[5] })));
    this.#flush();
    return this.#operations;
  }

  #moveTo(left: number): void {
    const { unit, item } = this.source;
    // Numbers in a `TJ` array are subtracted, in thousandths of the text size, hence -1000: where
    // `unit` times size and scale is 10, going 5 to the right gives -500.
    const gap = ((left - this.#pen) * -1000) / (unit * Math.abs(item.state.size * item.state.scale));
    if (Math.abs(gap) > LEAST_GAP) this.#values.push(roundTo(gap, 3));
    this.#pen = left;
  }

  #goTo(left: number, rise: number): void {
    this.#flush();
    // `Td` counts from the start of the current line, so steps would add up. Undoing the former
    // one first also puts the pen back at the original start.
    if (this.#step) this.#operations.push(stepOperation({ x: -this.#step.x, y: -this.#step.y }));
    const { frame } = this.drawing;
    const { tlm, ctm } = this.source.item;
    const start = transformPoint(ctm, { x: tlm[4], y: tlm[5] });
    this.#step = null;
    this.#rise = rise;
    this.#pen = alongLine(frame, start);
    const [fromPage, fromText] = [invertIfRegular(ctm), invertIfRegular(tlm)];
    if (rise === 0 || !fromPage || !fromText) return;
    const target = addPoints(start, transformVector(frame.toPage, { x: left - this.#pen, y: rise }));
    // `Td` works in the space of the line matrix, where the line's start is the origin, so the
    // target taken back through both matrices is the step itself. With an identity `ctm`, a `tlm`
    // that scales by 2 and a target 10 right of and 6 above the start, it is (5, 3).
    const { x, y } = transformPoint(fromText, transformPoint(fromPage, target));
    // The rounded numbers are the ones kept, so their negative cancels the step exactly.
    this.#step = { x: roundTo(x, STEP_DECIMALS), y: roundTo(y, STEP_DECIMALS) };
    this.#operations.push(stepOperation(this.#step));
    this.#pen = left;
  }

  #showInOtherFace(use: Parameters<PageFonts["show"]>[0], text: string): void {
    this.#flush();
    const { state } = this.source.item;
    const fonts = this.drawing.fonts();
    const size = otherFaceSize(this.source);
    const shown = `${fonts.select(use, size)} ${fonts.show(use, text, size)}`;
    // The source's font is chosen again afterwards, because the glyph bytes that may follow are
    // codes in that font.
    this.#operations.push(...parseContentStream(contentBytes(shown)), ...(state.fontChoice ? [state.fontChoice] : []));
  }

  #addBytes(bytes: Uint8Array): void {
    const last = this.#values.at(-1);
    if (!isStringOperand(last)) this.#values.push(stringOperand(bytes, true));
    else this.#values.splice(-1, 1, stringOperand(Uint8Array.from([...last.bytes, ...bytes]), true));
  }

  #glyphBytes(index: number): Uint8Array {
    const { part, offset, length } = this.source.item.glyphs[index];
    const shown = this.#parts[part];
    return isStringOperand(shown) ? shown.bytes.subarray(offset, offset + length) : new Uint8Array();
  }

  #flush(): void {
    const values = this.#values;
    this.#values = [];
    if (values.length === 0) return;
    // A lone string needs no array; a lone gap still goes out as `TJ`, which moves the pen and
    // shows nothing.
    const isPlain = values.length === 1 && isStringOperand(values[0]);
    this.#operations.push(isPlain ? { op: "Tj", args: values } : { op: "TJ", args: [values] });
  }
}

const alongLine = ({ toFrame }: Frame, point: Point) => transformPoint(toFrame, point).x;

function lineStart({ item: { tlm, ctm } }: LetterSource, frame: Frame): number {
  return alongLine(frame, transformPoint(ctm, { x: tlm[4], y: tlm[5] }));
}

const stepOperation = ({ x, y }: Point): ContentOp => ({ op: "Td", args: [x, y] });

/**
 * Behind one of these the old pen position no longer counts. The two quote operators belong here
 * although they show text, since they go to the next line first.
 */
const PLACING: ReadonlySet<string> = new Set(["Td", "TD", "Tm", "T*", "'", '"', "BT", "ET"]);

/** Whether the text behind an operation begins where that ends. */
function isPenUsed(ops: readonly ContentOp[], index: number): boolean {
  for (let at = index + 1; at < ops.length; at++) {
    if (PLACING.has(ops[at].op)) return false;
    if (ops[at].op === "Tj" || ops[at].op === "TJ") return true;
  }
  return false;
}

import type { PDFDict } from "@quorvel/pdf/library/pdfLibrary";
import type { RawContentOp } from "../streams/contentOps";
import { stringTokens, tokenBytes } from "../streams/streamTokens";
import type { Cut } from "./cuts";
import { type FontAdvance, fontAdvance } from "./fontAdvances";
import { TextFollower } from "./textFollower";

/** A text that is cut, with the movement that must take its place if other text follows it. */
interface CutText {
  readonly cut: Cut;
  /** The number that `TJ` takes for the movement; null when it isn't known. */
  readonly movement: number | null;
}

/** Operators that set the text position anew, or end the text. */
const POSITIONING = new Set(["Td", "TD", "Tm", "T*", "'", '"', "BT", "ET"]);

/**
 * Takes single texts out of a content stream so that the text behind them stays where it is. It must be told of every
 * operation that is kept, in their order.
 */
export class TextCutter {
  readonly #text: TextFollower;
  #cutTexts: CutText[] = [];
  #isLost = false;

  constructor(resources: PDFDict | null) {
    this.#text = new TextFollower(resources);
  }

  /** Whether text followed one that was cut whose length isn't known: the cuts would move it. */
  get isLost(): boolean {
    return this.#isLost;
  }

  keep(operation: RawContentOp): void {
    if (POSITIONING.has(operation.op)) this.#cutTexts = [];
    else if (operation.op === "Tj" || operation.op === "TJ") this.#settle();
    this.#text.follow(operation);
  }

  /** What takes the place of an operation that shows text. */
  cut(operation: RawContentOp): Cut {
    const { op, operands, start, end } = operation;
    const isNewLine = POSITIONING.has(op);
    if (isNewLine) this.#cutTexts = [];
    this.#text.follow(operation);
    const spacing = op === '"' ? `${operands[0]} Tw ${operands[1]} Tc ` : "";
    const cut = { start, end, text: isNewLine ? ` ${spacing}T* ` : " " };
    this.#cutTexts.push({ cut, movement: this.#movement(operands.at(-1) ?? "") });
    return cut;
  }

  #settle(): void {
    for (const { cut, movement } of this.#cutTexts) {
      if (movement === null) this.#isLost = true;
      else if (movement !== 0) cut.text += `[${Number(movement.toFixed(3))}] TJ `;
    }
    this.#cutTexts = [];
  }

  #movement(operand: string): number | null {
    const { font, size, characterSpacing, wordSpacing } = this.#text.state;
    const advanceBy = font && advanceOf(font);
    let movement = operand.startsWith("[") ? adjustments(operand) : 0;
    for (const token of stringTokens(operand)) {
      const advance = advanceBy?.(tokenBytes(token));
      if (!advance) return null;
      movement -= advance.width;
      const spacing = advance.characters * characterSpacing + advance.spaces * wordSpacing;
      if (spacing !== 0) movement -= (1000 * spacing) / size;
    }
    return Number.isFinite(movement) ? movement : null;
  }
}

const advances = new WeakMap<PDFDict, FontAdvance>();

function advanceOf(font: PDFDict): FontAdvance {
  const advance = advances.get(font) ?? fontAdvance(font);
  advances.set(font, advance);
  return advance;
}

/** The sum of the numbers between the strings of an array. */
function adjustments(operand: string): number {
  let sum = 0;
  let from = 1;
  const add = (end: number) => {
    for (const [number] of operand.slice(from, end).matchAll(/[-+]?[\d.]+/g)) sum += Number(number);
  };
  for (const token of stringTokens(operand)) {
    const start = operand.indexOf(token, from);
    add(start);
    from = start + token.length;
  }
  add(operand.length);
  return sum;
}

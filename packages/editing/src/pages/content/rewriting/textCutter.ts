import { PDFDict, type PDFObject } from "@quorvel/pdf/library/pdfLibrary";
import { arrayEntry } from "../../frame";
import { type RawContentOp, stringTokens, tokenBytes } from "../streams";
import { resourceOf } from "./contentParts";
import type { Cut } from "./cuts";
import { type FontAdvance, fontAdvance } from "./fontAdvances";

interface TextState {
  readonly font: FontAdvance | null;
  readonly size: number;
  readonly characterSpacing: number;
  readonly wordSpacing: number;
}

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
  #state: TextState = { font: null, size: 0, characterSpacing: 0, wordSpacing: 0 };
  readonly #saved: TextState[] = [];
  #cutTexts: CutText[] = [];
  #isLost = false;

  constructor(private readonly resources: PDFDict | null) {}

  /** Whether text followed one that was cut whose length isn't known: the cuts would move it. */
  get isLost(): boolean {
    return this.#isLost;
  }

  keep({ op, operands }: RawContentOp): void {
    if (POSITIONING.has(op)) this.#cutTexts = [];
    else if (op === "Tj" || op === "TJ") this.#settle();
    this.#follow(op, operands);
  }

  /** What takes the place of an operation that shows text. */
  cut({ op, operands, start, end }: RawContentOp): Cut {
    const isNewLine = POSITIONING.has(op);
    if (isNewLine) this.#cutTexts = [];
    this.#follow(op, operands);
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
    const { font, size, characterSpacing, wordSpacing } = this.#state;
    let movement = operand.startsWith("[") ? adjustments(operand) : 0;
    for (const token of stringTokens(operand)) {
      const advance = font?.(tokenBytes(token));
      if (!advance) return null;
      movement -= advance.width;
      const spacing = advance.characters * characterSpacing + advance.spaces * wordSpacing;
      if (spacing !== 0) movement -= (1000 * spacing) / size;
    }
    return Number.isFinite(movement) ? movement : null;
  }

  #follow(op: string, operands: readonly string[]): void {
    const state = this.#state;
    switch (op) {
      case "q":
        this.#saved.push(state);
        break;
      case "Q":
        this.#state = this.#saved.pop() ?? state;
        break;
      case "Tf":
        this.#setFont(this.resources && resourceOf(this.resources, "Font", operands[0]), Number(operands[1]));
        break;
      case "gs":
        this.#followGraphicsState(operands[0]);
        break;
      case "Tc":
        this.#state = { ...state, characterSpacing: Number(operands[0]) };
        break;
      case "Tw":
        this.#state = { ...state, wordSpacing: Number(operands[0]) };
        break;
      case '"':
        this.#state = { ...state, wordSpacing: Number(operands[0]), characterSpacing: Number(operands[1]) };
        break;
    }
  }

  #followGraphicsState(name: string | undefined): void {
    const state = this.resources?.context.lookup(resourceOf(this.resources, "ExtGState", name));
    const font = state instanceof PDFDict ? arrayEntry(state, "Font") : null;
    if (font) this.#setFont(font.get(0), Number(font.lookup(1)));
  }

  #setFont(stored: PDFObject | null | undefined, size: number): void {
    const font = this.resources?.context.lookup(stored ?? undefined);
    this.#state = { ...this.#state, font: font instanceof PDFDict ? advanceOf(font) : null, size };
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

/*
 * Tracks the font, size, spacing and visibility in force while content operations go by.
 * Operations must come in stream order, because each builds on the state the last one left;
 * operators without a case change nothing. Fonts named by "Tf" or by a graphics state are looked
 * up in the resources given at the start.
 */
import { PDFDict, type PDFObject } from "@quorvel/pdf/library/pdfLibrary";
import { arrayEntry } from "../../frame/dictionaryEntries";
import type { RawContentOp } from "../streams/contentOps";
import { resourceOf } from "./contentParts";

/** How the next text of a content stream is shown. */
interface ShownTextState {
  readonly font: PDFDict | null;
  readonly size: number;
  readonly characterSpacing: number;
  readonly wordSpacing: number;
  readonly isInvisible: boolean;
}

const START: ShownTextState = { font: null, size: 0, characterSpacing: 0, wordSpacing: 0, isInvisible: false };

const INVISIBLE = 3;

/** Keeps the text state while the operations of a content stream go by. */
export class TextFollower {
  /**
   * Replaced as a whole, never altered in place, so "q" can save it without a copy.
   */
  state = START;
  readonly #saved: ShownTextState[] = [];

  constructor(private readonly resources: PDFDict | null) {}

  follow({ op, operands }: RawContentOp): void {
    const { state } = this;
    switch (op) {
      case "q":
        this.#saved.push(state);
        break;
      case "Q":
        // A "Q" without its "q" leaves the state as it is.
        this.state = this.#saved.pop() ?? state;
        break;
      case "Tf":
        this.#setFont(this.resources && resourceOf(this.resources, "Font", operands[0]), Number(operands[1]));
        break;
      case "gs":
        this.#followGraphicsState(operands[0]);
        break;
      case "Tc":
        this.state = { ...state, characterSpacing: Number(operands[0]) };
        break;
      case "Tw":
        this.state = { ...state, wordSpacing: Number(operands[0]) };
        break;
      case "Tr":
        this.state = { ...state, isInvisible: Number(operands[0]) === INVISIBLE };
        break;
      case '"':
        // The word spacing comes first, then the character spacing; both stay in force after this
        // text.
        this.state = { ...state, wordSpacing: Number(operands[0]), characterSpacing: Number(operands[1]) };
        break;
    }
  }

  #followGraphicsState(name: string | undefined): void {
    const state = this.resources?.context.lookup(resourceOf(this.resources, "ExtGState", name));
    const font = state instanceof PDFDict ? arrayEntry(state, "Font") : null;
    if (font) this.#setFont(font.get(0), Number(font.lookup(1)));
  }

  #setFont(stored: PDFObject | null | undefined, size: number): void {
    // A font that can't be found becomes null instead of leaving the previous one in force, whose
    // widths would be wrong.
    const font = this.resources?.context.lookup(stored ?? undefined);
    this.state = { ...this.state, font: font instanceof PDFDict ? font : null, size };
  }
}

import type { PageText } from "./pageText";
import { type RunLayout, writeBoxes } from "./runLayout";

/** A character that isn't on the page. */
interface Inserted {
  readonly text: string;
  readonly glyph: number;
  readonly rtl: boolean;
}

const BLANK = /\s/;

/** Puts the characters of a page one after the other, each with its box, its origin and its direction. */
export class CharacterWriter {
  readonly #pieces: (RunLayout | Inserted)[] = [];
  #length = 0;

  get length(): number {
    return this.#length;
  }

  get endsBlank(): boolean {
    return BLANK.test(this.#pieces.at(-1)?.text.at(-1) ?? " ");
  }

  append(run: RunLayout): void {
    this.#pieces.push(run);
    this.#length += run.text.length;
  }

  /** Adds a character that isn't on the page; it takes the box of the one before it. */
  insert(text: string, glyph: number, rtl: boolean): void {
    this.#pieces.push({ text, glyph, rtl });
    this.#length += text.length;
  }

  finish(): Pick<PageText, "text" | "quads" | "glyphs" | "rtlChars"> {
    const quads = new Float64Array(this.#length * 8);
    const glyphs = new Int32Array(this.#length);
    const rtlChars = new Uint8Array(this.#length);
    let index = 0;
    for (const piece of this.#pieces) {
      if ("glyph" in piece) {
        quads.copyWithin(index * 8, (index - 1) * 8, index * 8);
        glyphs[index] = piece.glyph;
        rtlChars[index] = piece.rtl ? 1 : 0;
      } else {
        writeBoxes(piece, quads, index);
        rtlChars.set(piece.rtlChars, index);
        for (let unit = 0; unit < piece.text.length; unit++) glyphs[index + unit] = piece.glyphBase + unit;
      }
      index += piece.text.length;
    }
    const text = this.#pieces.map((piece) => piece.text).join("");
    return { text, quads, glyphs, ...(rtlChars.includes(1) && { rtlChars }) };
  }
}

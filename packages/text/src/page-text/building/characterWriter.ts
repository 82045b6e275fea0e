import type { RunLayout } from "./runLayout";

const BLANK = /\s/;

/** Puts the characters of a page one after the other, each with its box, its origin and its direction. */
export class CharacterWriter {
  readonly #texts: string[] = [];
  readonly #quads: Float64Array;
  readonly #glyphs: Int32Array;
  readonly #rtlChars: Uint8Array;
  #length = 0;

  /** @param capacity The most units that will be written. */
  constructor(capacity: number) {
    this.#quads = new Float64Array(capacity * 8);
    this.#glyphs = new Int32Array(capacity);
    this.#rtlChars = new Uint8Array(capacity);
  }

  get length(): number {
    return this.#length;
  }

  get endsBlank(): boolean {
    return BLANK.test(this.#texts.at(-1)?.at(-1) ?? " ");
  }

  append({ text, quads, rtlChars, glyphBase }: RunLayout): void {
    this.#quads.set(quads, this.#length * 8);
    this.#rtlChars.set(rtlChars, this.#length);
    for (let unit = 0; unit < text.length; unit++) this.#glyphs[this.#length + unit] = glyphBase + unit;
    this.#texts.push(text);
    this.#length += text.length;
  }

  /** Adds a character that isn't on the page; it takes the box of the one before it. */
  insert(character: string, glyph: number, rtl: boolean): void {
    this.#quads.copyWithin(this.#length * 8, (this.#length - 1) * 8, this.#length * 8);
    this.#glyphs[this.#length] = glyph;
    this.#rtlChars[this.#length] = rtl ? 1 : 0;
    this.#texts.push(character);
    this.#length++;
  }

  finish(): { text: string; quads: Float64Array; glyphs: Int32Array; rtlChars?: Uint8Array } {
    const rtlChars = this.#rtlChars.slice(0, this.#length);
    return {
      text: this.#texts.join(""),
      quads: this.#quads.slice(0, this.#length * 8),
      glyphs: this.#glyphs.slice(0, this.#length),
      ...(rtlChars.includes(1) && { rtlChars }),
    };
  }
}

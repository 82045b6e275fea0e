import { Lexer } from "@quorvel/pdf/objects/syntax/lexer";
import { isDigit, isRegular, isWhitespace } from "@quorvel/pdf/objects/syntax/pdfCharacters";

const LF = 0x0a;
const CR = 0x0d;
const PERCENT = 0x25;
const OPEN_BRACKET = 0x28;
const CLOSE_BRACKET = 0x29;
const PLUS = 0x2b;
const MINUS = 0x2d;
const POINT = 0x2e;
const SLASH = 0x2f;
const LESS = 0x3c;
const GREATER = 0x3e;
const OPEN_SQUARE = 0x5b;
const BACKSLASH = 0x5c;
const CLOSE_SQUARE = 0x5d;

/** How many operands are kept: a power of two, for the ring they stand in. */
const KEPT_OPERANDS = 16;

/** An operator as a number, so that reading one makes no text: its characters, 8 bits each. Longer words have none. */
export function operatorCode(word: string): number {
  return Array.from(word).reduce((code, character) => (code << 8) | character.charCodeAt(0), 0);
}

/**
 * Reads a content stream operator by operator. It is made for speed: it builds no tokens, and keeps just the numbers
 * among an operator's last operands and the places of its last two names.
 */
export class ContentScanner {
  #at = 0;
  /** A ring; NaN stands for an operand that is no number. */
  readonly #operands = new Float64Array(KEPT_OPERANDS);
  #nameAt = -1;
  #nameBeforeAt = -1;
  /** How many operands the operator has. */
  count = 0;

  constructor(readonly bytes: Uint8Array) {}

  /** Reads on by one token: gives an operator's code, 0 for anything else, and -1 at the end. */
  next(): number {
    const { bytes } = this;
    while (this.#at < bytes.length && isWhitespace(bytes[this.#at])) this.#at++;
    if (this.#at >= bytes.length) return -1;
    const byte = bytes[this.#at];
    if (isDigit(byte) || byte === MINUS || byte === POINT || byte === PLUS) this.#readNumber();
    else if (isRegular(byte)) return this.#readWord();
    else this.#passDelimiter(byte);
    return 0;
  }

  /** The operand so many places from the last, which is 0; NaN when it is missing or no number. */
  number(fromLast: number): number {
    const isKept = fromLast < this.count && fromLast < KEPT_OPERANDS;
    return isKept ? this.#operands[(this.count - 1 - fromLast) % KEPT_OPERANDS] : Number.NaN;
  }

  /** The last name among the operands. */
  get name(): string | null {
    return this.#nameFrom(this.#nameAt);
  }

  get nameBefore(): string | null {
    return this.#nameFrom(this.#nameBeforeAt);
  }

  /** Forgets the operands, once their operator is done. */
  clear(): void {
    this.count = 0;
    this.#nameAt = -1;
    this.#nameBeforeAt = -1;
  }

  /** Passes over the entries and the data of an inline image whose `BI` was just read. */
  skipInlineImage(): void {
    const isBlank = (at: number) => isWhitespace(this.bytes[at]);
    this.#passWord("ID", (after) => isBlank(after));
    this.#passWord("EI", (after) => !isRegular(this.bytes[after]));
  }

  /** Moves behind the next such word that stands after white space and before what is asked for, or to the end. */
  #passWord(word: string, isEnd: (after: number) => boolean): void {
    const { bytes } = this;
    const [first, second] = [word.charCodeAt(0), word.charCodeAt(1)];
    for (let at = this.#at; at < bytes.length; at++) {
      const isFound = bytes[at] === first && bytes[at + 1] === second && isWhitespace(bytes[at - 1]) && isEnd(at + 2);
      if (!isFound) continue;
      this.#at = at + 2;
      return;
    }
    this.#at = bytes.length;
  }

  #nameFrom(at: number): string | null {
    return at < 0 ? null : new Lexer(this.bytes, at).name().name;
  }

  #add(operand: number): void {
    this.#operands[this.count++ % KEPT_OPERANDS] = operand;
  }

  #readNumber(): void {
    const { bytes } = this;
    const isNegative = bytes[this.#at] === MINUS;
    if (isNegative || bytes[this.#at] === PLUS) this.#at++;
    let digits = 0;
    let divisor = 1;
    while (isDigit(bytes[this.#at])) digits = digits * 10 + bytes[this.#at++] - 0x30;
    if (bytes[this.#at] === POINT) {
      this.#at++;
      for (; isDigit(bytes[this.#at]); divisor *= 10) digits = digits * 10 + bytes[this.#at++] - 0x30;
    }
    this.#passRegular();
    this.#add((isNegative ? -digits : digits) / divisor);
  }

  #readWord(): number {
    const start = this.#at;
    this.#passRegular();
    if (this.#at - start > 3) return 0x7fffffff; // no operator is as long; it still ends its operands
    let code = 0;
    for (let at = start; at < this.#at; at++) code = (code << 8) | this.bytes[at];
    return code;
  }

  #passRegular(): void {
    while (isRegular(this.bytes[this.#at])) this.#at++;
  }

  #passDelimiter(byte: number): void {
    const start = this.#at++;
    switch (byte) {
      case PERCENT:
        this.#passTo((next) => next === LF || next === CR);
        break;
      case SLASH:
        this.#passRegular();
        this.#nameBeforeAt = this.#nameAt;
        this.#nameAt = start;
        this.#add(Number.NaN);
        break;
      case OPEN_BRACKET:
        this.#passString();
        this.#add(Number.NaN);
        break;
      case LESS:
        if (this.bytes[this.#at] === LESS) {
          this.#at++;
          break;
        }
        this.#passTo((next) => next === GREATER);
        this.#at++;
        this.#add(Number.NaN);
        break;
      case OPEN_SQUARE:
      case CLOSE_SQUARE:
        this.#add(Number.NaN);
    }
  }

  #passTo(isEnd: (byte: number) => boolean): void {
    while (this.#at < this.bytes.length && !isEnd(this.bytes[this.#at])) this.#at++;
  }

  /** Passes over a text in brackets whose first bracket was read. */
  #passString(): void {
    for (let depth = 1; depth > 0 && this.#at < this.bytes.length; this.#at++) {
      const byte = this.bytes[this.#at];
      if (byte === BACKSLASH) this.#at++;
      else if (byte === OPEN_BRACKET) depth++;
      else if (byte === CLOSE_BRACKET) depth--;
    }
  }
}

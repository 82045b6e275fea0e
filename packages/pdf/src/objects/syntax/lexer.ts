import { hexValue, isDigit, isRegular, isWhitespace } from "./pdfCharacters";
import type { PdfName, PdfString, PdfValue, WorkBudget } from "./pdfValue";
import { latin1Text, utf8OrLatin1 } from "./text";

export type Token =
  | { readonly kind: "value"; readonly v: PdfValue }
  /** An unsigned run of 1 to 15 digits: only such a run can start a reference or an object header. */
  | { readonly kind: "int"; readonly n: number }
  | { readonly kind: "open"; readonly c: "[" | "<<" }
  | { readonly kind: "close"; readonly c: "]" | ">>" }
  | { readonly kind: "word"; readonly w: string };

/** An entry of a cross-reference table. */
export interface TableRow {
  readonly offset: number;
  readonly gen: number;
  readonly isUsed: boolean;
}

const MAX_WORD_BYTES = 255;
const MAX_NAME_BYTES = 4096;
const MAX_INT_DIGITS = 15;
const NUMBER = /^[+-]?(\d+\.?\d*|\.\d+)$/;
const END_OF_OBJECT = "endobj";

const OPEN_ARRAY: Token = { kind: "open", c: "[" };
const CLOSE_ARRAY: Token = { kind: "close", c: "]" };
const OPEN_DICT: Token = { kind: "open", c: "<<" };
const CLOSE_DICT: Token = { kind: "close", c: ">>" };
const CONSTANTS = new Map<string, Token>([
  ["true", { kind: "value", v: true }],
  ["false", { kind: "value", v: false }],
  ["null", { kind: "value", v: null }],
]);

const ESCAPES = new Map<number, number>([
  [0x6e, 10], // n
  [0x72, 13], // r
  [0x74, 9], // t
  [0x62, 8], // b
  [0x66, 12], // f
]);

const LF = 10;
const CR = 13;
const HASH = 0x23;
const PERCENT = 0x25;
const OPEN_BRACKET = 0x28;
const CLOSE_BRACKET = 0x29;
const SLASH = 0x2f;
const LESS = 0x3c;
const GREATER = 0x3e;
const OPEN_SQUARE = 0x5b;
const BACKSLASH = 0x5c;
const CLOSE_SQUARE = 0x5d;

const SPACE = 0x20;
const USED = 0x6e; // n
const FREE = 0x66; // f
/** An entry as the format wants it: 10 digits, 5 digits and a letter, with spaces between. */
const ROW_BYTES = 18;
const OFFSET_DIGITS = 10;
const GEN_DIGITS = 5;

/** Reads tokens from a range of bytes. Bad input is skipped or shortened, never refused. */
export class Lexer {
  constructor(
    readonly b: Uint8Array,
    public pos: number,
    /** Exclusive. */
    readonly end = b.length,
    readonly work?: WorkBudget,
  ) {}

  /** The next token, or undefined at the end of the range or of the budget. */
  token(): Token | undefined {
    for (;;) {
      if (this.work && this.work.left <= 0) {
        this.work.lossy = true;
        return undefined;
      }
      const from = this.pos;
      const token = this.read();
      if (this.work) this.work.left -= Math.max(1, this.pos - from);
      if (token !== "stray") return token;
    }
  }

  /** The next entry of a table, read in one go; null, without a step, where it isn't written as it should be. */
  tableRow(): TableRow | null {
    const { b, work } = this;
    let at = this.pos;
    while (at < this.end && isWhitespace(b[at])) at++;
    const end = at + ROW_BYTES;
    if (end >= this.end || isRegular(b[end]) || (work && work.left <= end - this.pos)) return null;
    const genAt = at + OFFSET_DIGITS + 1;
    const kind = b[end - 1];
    if (b[genAt - 1] !== SPACE || b[end - 2] !== SPACE || (kind !== USED && kind !== FREE)) return null;
    const [offset, gen] = [this.digits(at, OFFSET_DIGITS), this.digits(genAt, GEN_DIGITS)];
    if (offset < 0 || gen < 0) return null;
    if (work) work.left -= end - this.pos;
    this.pos = end;
    return { offset, gen, isUsed: kind === USED };
  }

  /** Passes over whitespace and comments. */
  skip(): void {
    while (this.pos < this.end) {
      const byte = this.b[this.pos];
      if (byte === PERCENT) this.skipComment();
      else if (isWhitespace(byte)) this.pos++;
      else return;
    }
  }

  /** Reads the name whose slash is the next byte. */
  name(): PdfName {
    const start = ++this.pos;
    let plain = true;
    while (this.pos < this.end && isRegular(this.b[this.pos])) {
      const byte = this.b[this.pos++];
      if (byte === HASH || byte > 127) plain = false;
    }
    const stored = this.b.subarray(start, this.pos);
    if (plain && stored.length <= MAX_NAME_BYTES) return { kind: "name", name: latin1Text(stored) };
    const bytes = this.unescapeName(stored);
    const name = utf8OrLatin1(bytes);
    return bytes.some((byte) => byte > 127) ? { kind: "name", name, raw: bytes } : { kind: "name", name };
  }

  /** Reads the literal string whose opening bracket is the next byte. */
  literal(): PdfString {
    const start = this.pos + 1;
    this.pos = this.literalEnd(start);
    const stored = this.b.subarray(start, this.pos);
    if (this.pos < this.end) this.pos++;
    else this.markAmbiguous(); // some give up what it stands in
    return { kind: "string", bytes: stored.includes(BACKSLASH) ? unescapeLiteral(stored) : stored.slice() };
  }

  /** Reads the hexadecimal string whose opening "<" is the next byte. */
  hex(): PdfString {
    const start = this.pos + 1;
    while (this.pos < this.end && this.b[this.pos] !== GREATER) this.pos++;
    const digits = this.b.subarray(start, this.pos).filter((byte) => hexValue(byte) >= 0);
    if (this.pos < this.end) this.pos++;
    const bytes = new Uint8Array((digits.length + 1) >> 1);
    digits.forEach((digit, index) => {
      bytes[index >> 1] |= hexValue(digit) << (index % 2 === 0 ? 4 : 0);
    });
    return { kind: "string", bytes };
  }

  /** -1 where not all of them are digits. */
  private digits(at: number, count: number): number {
    let number = 0;
    for (let i = at; i < at + count; i++) {
      if (!isDigit(this.b[i])) return -1;
      number = number * 10 + this.b[i] - 0x30;
    }
    return number;
  }

  private read(): Token | "stray" | undefined {
    this.skip();
    if (this.pos >= this.end) return undefined;
    const byte = this.b[this.pos];
    if (isRegular(byte)) return this.word();
    switch (byte) {
      case SLASH:
        return { kind: "value", v: this.name() };
      case OPEN_BRACKET:
        return { kind: "value", v: this.literal() };
      case LESS:
        return this.follows(LESS) ? this.passed(2, OPEN_DICT) : { kind: "value", v: this.hex() };
      case GREATER:
        if (!this.follows(GREATER)) this.markAmbiguous();
        return this.passed(this.follows(GREATER) ? 2 : 1, CLOSE_DICT);
      case OPEN_SQUARE:
        return this.passed(1, OPEN_ARRAY);
      case CLOSE_SQUARE:
        return this.passed(1, CLOSE_ARRAY);
      default:
        this.markAmbiguous();
        return this.passed(1, "stray");
    }
  }

  private follows(byte: number): boolean {
    return this.pos + 1 < this.end && this.b[this.pos + 1] === byte;
  }

  private passed<T>(count: number, token: T): T {
    this.pos += count;
    return token;
  }

  /** Reads a run of regular bytes: a number, a constant or a keyword. */
  private word(): Token {
    const start = this.pos;
    let integer = 0;
    let digits = true;
    while (this.pos < this.end && isRegular(this.b[this.pos])) {
      const byte = this.b[this.pos++];
      if (isDigit(byte)) integer = integer * 10 + byte - 0x30;
      else digits = false;
    }
    const length = this.pos - start;
    if (digits && length <= MAX_INT_DIGITS) return { kind: "int", n: integer };
    if (length > MAX_WORD_BYTES) return this.dropped();
    const text = latin1Text(this.b.subarray(start, this.pos));
    return numberToken(text) ?? CONSTANTS.get(text) ?? this.joinedNumber(text) ?? { kind: "word", w: text };
  }

  /** Some writers leave no space between a number and the end of its object ("20184endobj"), which is read next. */
  private joinedNumber(text: string): Token | undefined {
    if (!text.endsWith(END_OF_OBJECT)) return undefined;
    const number = numberToken(text.slice(0, -END_OF_OBJECT.length));
    if (number) this.pos -= END_OF_OBJECT.length;
    return number;
  }

  private dropped(): Token {
    if (this.work) this.work.lossy = true;
    return { kind: "value", v: null };
  }

  private markAmbiguous(): void {
    if (this.work) this.work.ambiguous = true;
  }

  private skipComment(): void {
    while (this.pos < this.end && this.b[this.pos] !== LF && this.b[this.pos] !== CR) this.pos++;
  }

  private unescapeName(stored: Uint8Array): Uint8Array {
    const bytes: number[] = [];
    for (let i = 0; i < stored.length; i++) {
      if (bytes.length === MAX_NAME_BYTES) {
        if (this.work) this.work.lossy = true;
        break;
      }
      const escaped = stored[i] === HASH && i + 2 < stored.length ? hexPair(stored[i + 1], stored[i + 2]) : -1;
      bytes.push(escaped < 0 ? stored[i] : escaped);
      if (escaped >= 0) i += 2;
    }
    return Uint8Array.from(bytes);
  }

  /** The position of the bracket that closes the string begun before `at`, or the end of the range. */
  private literalEnd(at: number): number {
    for (let depth = 1; at < this.end; at++) {
      const byte = this.b[at];
      if (byte === BACKSLASH) at++;
      else if (byte === OPEN_BRACKET) depth++;
      else if (byte === CLOSE_BRACKET && --depth === 0) return at;
    }
    return this.end;
  }
}

function numberToken(text: string): Token | undefined {
  if (!NUMBER.test(text)) return undefined;
  const number = Number(text);
  return { kind: "value", v: Number.isFinite(number) ? number : null };
}

function hexPair(high: number, low: number): number {
  const [first, second] = [hexValue(high), hexValue(low)];
  return first < 0 || second < 0 ? -1 : first * 16 + second;
}

function unescapeLiteral(stored: Uint8Array): Uint8Array {
  const bytes = new Uint8Array(stored.length);
  let length = 0;
  for (let i = 0; i < stored.length; i++) {
    if (stored[i] !== BACKSLASH) {
      bytes[length++] = stored[i];
      continue;
    }
    if (++i === stored.length) break;
    if (isOctal(stored[i])) {
      const digits = octalDigits(stored, i);
      bytes[length++] = Number.parseInt(latin1Text(digits), 8); // the array keeps the low 8 bits
      i += digits.length - 1;
    } else if (stored[i] === CR) {
      if (stored[i + 1] === LF) i++;
    } else if (stored[i] !== LF) {
      bytes[length++] = ESCAPES.get(stored[i]) ?? stored[i];
    }
  }
  return bytes.slice(0, length);
}

function octalDigits(stored: Uint8Array, start: number): Uint8Array {
  let end = start;
  while (end < start + 3 && isOctal(stored[end])) end++;
  return stored.subarray(start, end);
}

function isOctal(byte: number | undefined): boolean {
  return byte !== undefined && byte >= 0x30 && byte <= 0x37;
}

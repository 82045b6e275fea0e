import { hexValue, isRegular, isWhitespace } from "@quorvel/pdf/objects/syntax/pdfCharacters";
import type { DictOperand, NameOperand, Operand, StringOperand } from "./contentOp";

/** An operand, or as text: an operator, or the "]" or ">>" that closes an array or a dictionary. */
export type ContentToken = Operand | string;

/** Deeper arrays and dictionaries are read as if their brackets weren't there. */
const MAX_DEPTH = 64;

/** More digits than a number of 64 bits keeps. */
const MAX_EXACT_DIGITS = 15;

const [BRACKET, CLOSING_BRACKET, BACKSLASH] = [..."()\\"].map((character) => character.charCodeAt(0));
const [LESS, GREATER, SLASH, PERCENT, HASH] = [..."<>/%#"].map((character) => character.charCodeAt(0));
const [ARRAY, ARRAY_END, PLUS, MINUS, POINT] = [..."[]+-."].map((character) => character.charCodeAt(0));
const [LINE_FEED, RETURN] = [10, 13];

/** What a backslash makes of these letters: n, r, t, b and f. */
const ESCAPES: ReadonlyMap<number, number> = new Map([
  [110, LINE_FEED],
  [114, RETURN],
  [116, 9],
  [98, 8],
  [102, 12],
]);

/** Cuts content into tokens. It takes any bytes: what makes no sense is passed over. */
export class ContentLexer {
  pos = 0;
  /** Where the comments stand that were passed over, as pairs of a start and an end. */
  readonly comments: number[] = [];
  #depth = 0;

  constructor(readonly bytes: Uint8Array) {}

  /** Passes over white space and comments. */
  skip(): void {
    const { bytes } = this;
    while (this.pos < bytes.length) {
      if (isWhitespace(bytes[this.pos])) this.pos++;
      else if (bytes[this.pos] === PERCENT) this.#skipComment();
      else return;
    }
  }

  #skipComment(): void {
    const start = this.pos;
    while (this.pos < this.bytes.length && this.bytes[this.pos] !== LINE_FEED && this.bytes[this.pos] !== RETURN) {
      this.pos++;
    }
    this.comments.push(start, this.pos);
  }

  /** The next token, undefined at the end. */
  next(): ContentToken | undefined {
    for (;;) {
      this.skip();
      const { bytes, pos } = this;
      if (pos >= bytes.length) return undefined;
      const byte = bytes[pos];
      if (isRegular(byte)) return this.#word();
      const isDouble = bytes[pos + 1] === byte;
      if (byte === SLASH) return this.name();
      if (byte === BRACKET) return this.literal();
      if (byte === LESS && !isDouble) return this.hexString();
      if (byte === LESS && this.#depth < MAX_DEPTH) return this.dict();
      if (byte === ARRAY && this.#depth < MAX_DEPTH) return this.array();
      this.pos += (byte === LESS || byte === GREATER) && isDouble ? 2 : 1;
      if (byte === ARRAY_END) return "]";
      if (byte === GREATER && isDouble) return ">>";
    }
  }

  /** A number, one of the three words, or an operator. */
  #word(): ContentToken {
    const start = this.pos;
    const number = this.#plainNumber();
    if (number !== null) return number;
    this.pos = start;
    while (isRegular(this.bytes[this.pos])) this.pos++;
    const text = textOf(this.bytes, start, this.pos);
    if (text === "true") return true;
    if (text === "false") return false;
    if (text === "null") return null;
    return numberOf(text) ?? text;
  }

  /** Nearly all tokens of a drawing are plain numbers, which need no text. Null for whatever else stands here. */
  #plainNumber(): number | null {
    const { bytes } = this;
    let at = this.pos;
    const isNegative = bytes[at] === MINUS;
    if (isNegative || bytes[at] === PLUS) at++;
    let [value, digits, decimals] = [0, 0, -1];
    for (; at < bytes.length; at++) {
      const digit = bytes[at] - 48;
      if (digit >= 0 && digit <= 9) {
        value = value * 10 + digit;
        digits++;
        if (decimals >= 0) decimals++;
      } else if (bytes[at] === POINT && decimals < 0) decimals = 0;
      else break;
    }
    if (digits === 0 || digits > MAX_EXACT_DIGITS || isRegular(bytes[at])) return null;
    this.pos = at;
    const size = decimals > 0 ? value / 10 ** decimals : value;
    return isNegative ? -size : size;
  }

  name(): NameOperand {
    const { bytes } = this;
    const start = ++this.pos;
    let hasEscape = false;
    for (; isRegular(bytes[this.pos]); this.pos++) hasEscape ||= bytes[this.pos] === HASH;
    const text = textOf(bytes, start, this.pos);
    const name = hasEscape
      ? text.replace(/#([\da-f]{2})/gi, (_, digits) => String.fromCharCode(Number.parseInt(digits, 16)))
      : text;
    return { kind: "name", name };
  }

  literal(): StringOperand {
    const { bytes } = this;
    const read: number[] = [];
    this.pos++;
    for (let depth = 1; this.pos < bytes.length; ) {
      const byte = bytes[this.pos++];
      if (byte === BACKSLASH) {
        this.#escape(read);
        continue;
      }
      if (byte === BRACKET) depth++;
      else if (byte === CLOSING_BRACKET && --depth === 0) break;
      read.push(byte);
    }
    return { kind: "string", bytes: Uint8Array.from(read), hex: false };
  }

  /** What stands behind a backslash. */
  #escape(read: number[]): void {
    const { bytes } = this;
    if (this.pos >= bytes.length) return;
    const byte = bytes[this.pos++];
    if (byte === LINE_FEED) return;
    if (byte === RETURN) {
      if (bytes[this.pos] === LINE_FEED) this.pos++;
      return;
    }
    if (!isOctal(byte)) {
      read.push(ESCAPES.get(byte) ?? byte);
      return;
    }
    let value = byte - 48;
    for (let count = 1; count < 3 && isOctal(bytes[this.pos]); count++) value = value * 8 + bytes[this.pos++] - 48;
    read.push(value & 255);
  }

  hexString(): StringOperand {
    const { bytes } = this;
    const digits: number[] = [];
    this.pos++;
    for (; this.pos < bytes.length && bytes[this.pos] !== GREATER; this.pos++) {
      const digit = hexValue(bytes[this.pos]);
      if (digit >= 0) digits.push(digit);
    }
    this.pos++;
    const read = new Uint8Array(Math.ceil(digits.length / 2));
    digits.forEach((digit, index) => {
      read[index >> 1] |= index % 2 === 0 ? digit << 4 : digit;
    });
    return { kind: "string", bytes: read, hex: true };
  }

  array(): readonly Operand[] {
    this.pos++;
    return this.#values("]");
  }

  dict(): DictOperand {
    this.pos += 2;
    return { kind: "dict", entries: entriesOf(this.#values(">>")) };
  }

  #values(end: "]" | ">>"): Operand[] {
    const values: Operand[] = [];
    this.#depth++;
    for (let token = this.next(); token !== undefined && token !== end; token = this.next()) {
      if (typeof token !== "string") values.push(token);
    }
    this.#depth--;
    return values;
  }
}

/** Keys and values by turns. What stands in a key's place and is no name is passed over. */
export function entriesOf(values: readonly Operand[]): Map<string, Operand> {
  const entries = new Map<string, Operand>();
  let key: string | null = null;
  for (const value of values) {
    if (key !== null) {
      entries.set(key, value);
      key = null;
    } else if (typeof value === "object" && value !== null && "kind" in value && value.kind === "name") {
      key = value.name;
    }
  }
  return entries;
}

/** Some programs write "1.5-3": the part before the second sign counts. */
function numberOf(text: string): number | null {
  if (/^[+-]?(?:\d+\.?\d*|\.\d+)$/.test(text)) return Number(text);
  const [, leading] = /^([+-]?\d*\.?\d*)[+-]\d*$/.exec(text) ?? [];
  if (leading === undefined || !/\d/.test(text)) return null;
  return Number(leading) || 0;
}

function isOctal(byte: number | undefined): boolean {
  return byte !== undefined && byte >= 48 && byte <= 55;
}

function textOf(bytes: Uint8Array, start: number, end: number): string {
  let text = "";
  for (let at = start; at < end; at++) text += String.fromCharCode(bytes[at]);
  return text;
}

/*
 * Reads and writes dictionaries in PDF syntax. A parser object walks the text with one shared
 * position, `at`: a reading method starts with it on the first character of its token and leaves
 * it just behind the last. Dictionaries, arrays and plain values call one another, with a nesting
 * level passed down as the guard. Writing goes the other way, by recursion over the same value
 * type. Strings stay as one character for each byte and are not decoded here.
 */
import { roundTo } from "@quorvel/core/geometry/numbers";
import { BtxError } from "../file/btxToolSet";
import type { MarkupDictValue } from "./markupDictValue";

const MAX_DEPTH = 32;
const MAX_MEMBERS = 65_536;
/** What the bytes are that end a word: white space or delimiters. */
const [SPACE, DELIMITER] = [1, 2];
/**
 * Indexed by character code. Codes not listed hold 0 and codes above 255 give undefined, so both
 * count as part of a word.
 */
const CLASSES = new Uint8Array(256);
for (const character of "\0\t\n\f\r ") CLASSES[character.charCodeAt(0)] = SPACE;
for (const character of "()<>[]{}/%") CLASSES[character.charCodeAt(0)] = DELIMITER;
const DIGITS = /^\d+$/;
/**
 * Narrower than `Number`, which would also take an empty word or `0x10`. It accepts `5.`, `.5` and
 * `1e3`, but not a lone point.
 */
const NUMBER = /^[+-]?(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?$/i;

/** Throws `BtxError`. Gives the dictionary's entries. */
export function parseMarkupDictionary(text: string): ReadonlyMap<string, MarkupDictValue> {
  // Blanks and comments may come first. Text behind the closing `>>` is not looked at.
  const parser = new DictionaryParser(text);
  parser.skipBlanks();
  if (!text.startsWith("<<", parser.at)) parser.fail("does not start with <<");
  return parser.dictionary(0);
}

/** As `parseMarkupDictionary`, but null for what can't be read. */
export function findMarkupDictionary(text: string): ReadonlyMap<string, MarkupDictValue> | null {
  try {
    return parseMarkupDictionary(text);
  } catch {
    return null;
  }
}

class DictionaryParser {
  at = 0;

  constructor(private readonly text: string) {}

  fail(detail: string): never {
    throw new BtxError(`markup dictionary: ${detail}`);
  }

  /** And comments. */
  skipBlanks(): void {
    const { text } = this;
    for (; this.at < text.length; this.at++) {
      if (text[this.at] === "%") {
        // Stops on the line end itself; the step of the outer loop then passes over it.
        while (this.at < text.length && !isLineEnd(text[this.at])) this.at++;
      } else if (CLASSES[text.charCodeAt(this.at)] !== SPACE) return;
    }
  }

  dictionary(level: number): ReadonlyMap<string, MarkupDictValue> {
    const entries = new Map<string, MarkupDictValue>();
    // Passes the `<<`, which both callers have already seen.
    this.at += 2;
    for (let count = 0; ; count++) {
      this.skipBlanks();
      if (this.at >= this.text.length) this.fail("unterminated dictionary");
      if (this.text.startsWith(">>", this.at)) break;
      if (this.text[this.at] !== "/") this.fail("key is not a name");
      // Tested after the end mark, so a dictionary of exactly `MAX_MEMBERS` entries still passes.
      // Repeated keys count too, and the last value wins.
      if (count === MAX_MEMBERS) this.fail("dictionary too long");
      const key = this.name();
      const value = this.value(level + 1);
      // A number may be the start of a reference. In `/P 12 0 R` the value is first read as 12,
      // then `referenceFrom` takes `0 R` and its result replaces the number; where it gives null,
      // the number stays.
      entries.set(key, (typeof value === "number" && this.referenceFrom(value)) || value);
    }
    this.at += 2;
    return entries;
  }

  private value(level: number): MarkupDictValue {
    // Bounds the recursion, so that deeply nested input ends in a `BtxError` and not in a stack
    // overflow.
    if (level > MAX_DEPTH) this.fail("nested too deep");
    this.skipBlanks();
    const { text, at } = this;
    if (at >= text.length) this.fail("ends early");
    if (text[at] === "/") return { kind: "name", text: this.name() };
    if (text[at] === "(") return { kind: "string", bytes: this.literalString() };
    // Must be tested before the single `<`, or a nested dictionary would be read as a hex string.
    if (text.startsWith("<<", at)) return this.dictionary(level);
    if (text[at] === "<") return { kind: "string", bytes: this.hexString() };
    return text[at] === "[" ? this.array(level) : this.plainValue();
  }

  private array(level: number): readonly MarkupDictValue[] {
    const items: MarkupDictValue[] = [];
    this.at++;
    for (;;) {
      this.skipBlanks();
      if (this.at >= this.text.length) this.fail("unterminated array");
      if (this.text[this.at] === "]") break;
      // An array needs no look-ahead: in `[5 1 0 R]` the numbers 5, 1 and 0 are stored first, and
      // the R then replaces the last two by one reference.
      const num = items.at(-2);
      const gen = items.at(-1);
      if (this.isReferenceMark() && typeof num === "number" && typeof gen === "number") {
        items.splice(-2, 2, { kind: "reference", num, gen });
        this.at++;
        continue;
      }
      if (items.length === MAX_MEMBERS) this.fail("array too long");
      items.push(this.value(level + 1));
    }
    this.at++;
    return items;
  }

  /** After a number, the rest of a reference; null where none follows. */
  private referenceFrom(num: number): MarkupDictValue {
    const start = this.at;
    this.skipBlanks();
    const gen = this.word();
    this.skipBlanks();
    if (DIGITS.test(gen) && this.isReferenceMark()) {
      this.at++;
      return { kind: "reference", num, gen: Number(gen) };
    }
    // Goes back, so that what follows the number is read again as the next key.
    this.at = start;
    return null;
  }

  private isReferenceMark(): boolean {
    const { text, at } = this;
    // The R must be a word of its own, followed by a blank, a delimiter or the end of the text.
    return text[at] === "R" && (at + 1 === text.length || CLASSES[text.charCodeAt(at + 1)] > 0);
  }

  private plainValue(): MarkupDictValue {
    const word = this.word();
    if (word === "") this.fail(`unexpected '${this.text[this.at]}'`);
    if (word === "null") return null;
    if (word === "true" || word === "false") return word === "true";
    // `1e999` fits the pattern but becomes infinite, so it is refused as well.
    const value = NUMBER.test(word) ? Number(word) : Number.NaN;
    return Number.isFinite(value) ? value : this.fail(`unexpected '${word.slice(0, 20)}'`);
  }

  private name(): string {
    this.at++;
    return unescapeName(this.word());
  }

  private word(): string {
    const start = this.at;
    while (this.at < this.text.length && !CLASSES[this.text.charCodeAt(this.at)]) this.at++;
    return this.text.slice(start, this.at);
  }

  private literalString(): string {
    const read = readLiteralString(this.text, this.at);
    if (!read) this.fail("unterminated string");
    this.at = read.end;
    return read.text;
  }

  private hexString(): string {
    const end = this.text.indexOf(">", this.at);
    if (end < 0) this.fail("unterminated hex string");
    const digits = this.text.slice(this.at + 1, end).replace(/[\0\t\n\f\r ]/g, "");
    if (/[^\da-f]/i.test(digits)) this.fail("bad hex string");
    this.at = end + 1;
    return textOfDigits(digits);
  }
}

function isLineEnd(character: string): boolean {
  return character === "\r" || character === "\n";
}

export function unescapeName(word: string): string {
  // `A#20B` becomes `A B`. A `#` without two hex digits behind it stays as it is.
  return word.replace(/#([\da-f]{2})/gi, (_, digits) => String.fromCharCode(Number.parseInt(digits, 16)));
}

/** The characters of hexadecimal digits; an odd last one stands for the higher half. */
export function textOfDigits(digits: string): string {
  // `4a5` is split into `4a` and `5`, which is filled up to `50`, and gives `JP`.
  return digits.replace(/..?/g, (pair) => String.fromCharCode(Number.parseInt(pair.padEnd(2, "0"), 16)));
}

const ESCAPES: ReadonlyMap<string, string> = new Map([
  ["n", "\n"],
  ["r", "\r"],
  ["t", "\t"],
  ["b", "\b"],
  ["f", "\f"],
]);

/** The string that begins with the parenthesis at `start`; null for one that doesn't end. */
export function readLiteralString(text: string, start: number): { text: string; end: number } | null {
  // `depth` counts open parentheses, so `(a(b)c)` ends at its last one. The character after a
  // backslash is jumped over, so `\)` closes nothing.
  for (let at = start, depth = 0; at < text.length; at++) {
    const character = text[at];
    if (character === "\\") at++;
    else if (character === "(") depth++;
    else if (character === ")" && --depth === 0) {
      return { text: withoutEscapes(text.slice(start + 1, at)), end: at + 1 };
    }
  }
  return null;
}

/** A backslash before a line end joins the lines; before any other character it stands for that one. */
function withoutEscapes(text: string): string {
  // Octal comes first and takes three digits at most, so `\0053` is the character with code 5
  // followed by a 3. A CR LF pair counts as one line end.
  return text.replace(/\\(?:([0-7]{1,3})|(\r\n|[\s\S]))/g, (_, octal: string | undefined, character: string) => {
    // `\777` is 511, more than a byte holds; the mask leaves 255.
    if (octal) return String.fromCharCode(Number.parseInt(octal, 8) & 0xff);
    return character.startsWith("\r") || character === "\n" ? "" : (ESCAPES.get(character) ?? character);
  });
}

export function writeMarkupDictionary(value: MarkupDictValue): string {
  if (value === null || typeof value === "boolean") return String(value);
  // Rounding first keeps tiny values out of exponent form: 1e-7 is written as 0. Infinity and NaN
  // have no form in this syntax.
  if (typeof value === "number") return Number.isFinite(value) ? String(roundTo(value, 5)) : "0";
  if (value instanceof Map) return `<<${Array.from(value, ([key, item]) => nameText(key) + spaced(item)).join("")}>>`;
  if (isList(value))
    return `[${value.map((item, i) => (i === 0 ? writeMarkupDictionary(item) : spaced(item))).join("")}]`;
  if (!("kind" in value)) return "null";
  if (value.kind === "name") return nameText(value.text);
  if (value.kind === "reference") return `${value.num} ${value.gen} R`;
  // Backslashes and parentheses must be escaped before the line ends, or the backslashes added for
  // those would be doubled. A bare CR would reach a PDF reader as a line feed.
  return `(${value.bytes
    .replace(/[\\()]/g, "\\$&")
    .replaceAll("\r", "\\r")
    .replaceAll("\n", "\\n")})`;
}

function isList(value: MarkupDictValue): value is readonly MarkupDictValue[] {
  return Array.isArray(value);
}

/** Only words need a blank before them. */
function spaced(value: MarkupDictValue): string {
  // A value that starts with a delimiter ends the word before it by itself, as in `<</L[0 1]/C
  // 5>>`.
  const text = writeMarkupDictionary(value);
  return /^[/([<]/.test(text) ? text : ` ${text}`;
}

function nameText(name: string): string {
  // The reverse of `unescapeName`. The `#` has to be escaped too, or a name that contains `#20`
  // would come back with a blank.
  const escaped = name.replace(/[^!-~]|[()<>[\]{}/%#]/g, (character) => {
    return `#${(character.charCodeAt(0) & 0xff).toString(16).padStart(2, "0")}`;
  });
  return `/${escaped}`;
}

/*
 * Turns content operations back into bytes, with a line feed behind each. An operation that still
 * knows its source bytes is copied, an inline image is put together around its raw data, and the
 * rest is written as text, operands before operator. The formatters only return strings, and call
 * each other for nested arrays and dictionaries; `ByteWriter` gathers the bytes of one call.
 */
import { hexText } from "@quorvel/core/hexText";
import { isRegular } from "@quorvel/pdf/objects/syntax/pdfCharacters";
import { contentBytes } from "../../../pages/content/streams/streamTokens";
import {
  type ContentOp,
  isArrayOperand,
  isDictOperand,
  isNameOperand,
  isStringOperand,
  type Operand,
  type StringOperand,
} from "./contentOp";
import { sourceBytesOf } from "./parseContentStream";

const DECIMALS = 5;
const LINE_FEED = 10;
const FIRST_ROOM = 4096;

/** Operations that were read and not changed are written with the bytes they had. */
export function serializeContent(ops: readonly ContentOp[]): Uint8Array {
  const content = new ByteWriter();
  for (const op of ops) {
    // Asked before the test for "BI", so that an image read to its end and left alone is copied
    // too, not rebuilt.
    const source = sourceBytesOf(op);
    if (source) content.add(source);
    else if (op.op === "BI") writeImage(content, op);
    else content.add(contentBytes([...op.args.map(formatOperand), op.op].join(" ")));
    content.addByte(LINE_FEED);
  }
  return content.written();
}

function writeImage(content: ByteWriter, { args: [dict], data }: ContentOp): void {
  const entries = isDictOperand(dict) ? [...dict.entries] : [];
  const written = entries.map(([key, value]) => ` ${formatPdfName(key)} ${formatOperand(value)}`).join("");
  // One space ends `ID`, and the data begins right behind it.
  content.add(contentBytes(`BI${written} ID `));
  if (data) content.add(data);
  // The line feed keeps `EI` from running into the last byte of the data.
  content.add(contentBytes("\nEI"));
}

class ByteWriter {
  #bytes = new Uint8Array(FIRST_ROOM);
  #length = 0;

  add(bytes: Uint8Array): void {
    this.#reserve(bytes.length);
    this.#bytes.set(bytes, this.#length);
    this.#length += bytes.length;
  }

  addByte(byte: number): void {
    this.#reserve(1);
    this.#bytes[this.#length++] = byte;
  }

  written(): Uint8Array {
    return this.#bytes.subarray(0, this.#length);
  }

  /**
   * Room at least doubles, so many small additions cause few copies: one byte more than 4096 gives
   * 8192, but 10000 bytes on top of 4096 give 14096.
   */
  #reserve(length: number): void {
    const needed = this.#length + length;
    if (needed <= this.#bytes.length) return;
    const larger = new Uint8Array(Math.max(needed, 2 * this.#bytes.length));
    larger.set(this.#bytes);
    this.#bytes = larger;
  }
}

export function formatOperand(value: Operand): string {
  if (typeof value === "number") return formatPdfNumber(value);
  if (typeof value === "boolean") return String(value);
  if (isArrayOperand(value)) return `[${value.map(formatOperand).join(" ")}]`;
  if (isNameOperand(value)) return formatPdfName(value.name);
  if (isStringOperand(value)) return formatPdfString(value);
  if (!isDictOperand(value)) return "null";
  return `<<${[...value.entries].map(([key, entry]) => `${formatPdfName(key)} ${formatOperand(entry)}`).join(" ")}>>`;
}

/** Content knows no exponents. */
export function formatPdfNumber(value: number): string {
  if (!Number.isFinite(value)) return "0";
  // `String` would turn 1e21 into "1e+21"; a `BigInt` writes all its digits.
  if (Number.isInteger(value)) return BigInt(value).toString();
  // 1.5 becomes "1.50000", then "1.5". -0.000001 becomes "-0.00000", then "-0", which the next
  // line makes "0".
  const text = value.toFixed(DECIMALS).replace(/\.?0+$/, "");
  return text === "-0" ? "0" : text;
}

export function formatPdfName(name: string): string {
  const written = Array.from(name, (character) => {
    const code = character.charCodeAt(0) & 255;
    // "#" begins an escape, so it is escaped itself: "A B#" gives "/A#20B#23".
    const isPlain = code > 32 && code < 127 && character !== "#" && isRegular(code);
    return isPlain ? character : `#${code.toString(16).padStart(2, "0")}`;
  });
  return `/${written.join("")}`;
}

export function formatPdfString({ bytes, hex }: StringOperand): string {
  if (hex) return `<${hexText(bytes)}>`;
  return `(${Array.from(bytes, writtenByte).join("")})`;
}

function writtenByte(byte: number): string {
  const character = String.fromCharCode(byte);
  if ("()\\".includes(character)) return `\\${character}`;
  if (byte === 10) return "\\n";
  // Readers take a bare carriage return in a string for a line feed.
  if (byte === 13) return "\\r";
  // Three digits, so that a digit behind can't join the escape: byte 1 before "2" gives "\0012",
  // while "\12" would be a line feed.
  return byte < 32 || byte > 126 ? `\\${byte.toString(8).padStart(3, "0")}` : character;
}

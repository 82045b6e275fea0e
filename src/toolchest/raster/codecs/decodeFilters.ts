/*
 * Undoes a chain of PDF stream filters, the output of one being the input of the next.
 * undoableFilters first turns the names from a file into the kinds that decodeFilters takes, full
 * names and short forms alike. Flate is left to inflate; the other decoders gather their bytes in
 * an Output, which grows as needed and throws beyond its limit, so a small input can't fill the
 * memory.
 */
import { inflate } from "@quorvel/pdf/objects/stream-decoding/inflate";

/** The stream filters of PDF (ISO 32000-1, 7.4) that pictures in tools use. Each throws for bad or too much data. */

const MAX_BETWEEN = 67_108_864;

export type Filter = "Flate" | "LZW" | "ASCIIHex" | "ASCII85" | "RunLength";

const NAMES: ReadonlyMap<string, Filter> = new Map([
  ["FlateDecode", "Flate"],
  ["Fl", "Flate"],
  ["LZWDecode", "LZW"],
  ["LZW", "LZW"],
  ["ASCIIHexDecode", "ASCIIHex"],
  ["AHx", "ASCIIHex"],
  ["ASCII85Decode", "ASCII85"],
  ["A85", "ASCII85"],
  ["RunLengthDecode", "RunLength"],
  ["RL", "RunLength"],
]);

/** Null when one of the names is no filter that can be undone here. */
export function undoableFilters(names: readonly string[]): readonly Filter[] | null {
  const filters = names.map((name) => NAMES.get(name));
  return filters.every((filter) => filter !== undefined) ? filters : null;
}

/** Undoes the filters in their order. `limit` holds for what comes out at the end. */
export function decodeFilters(
  data: Uint8Array,
  filters: readonly Filter[],
  limit: number,
  changesEarly = true,
): Uint8Array {
  return filters.reduce((bytes, filter, index) => {
    // The caller's limit fits only the last result. What passes between two filters may be longer
    // than that, so it has a bound of its own, 64 MiB. Without filters the data comes back as it
    // is, unmeasured.
    const most = index === filters.length - 1 ? limit : MAX_BETWEEN;
    switch (filter) {
      case "Flate":
        return inflate(bytes, most);
      case "LZW":
        return decodeLzw(bytes, most, changesEarly);
      case "ASCIIHex":
        return decodeAsciiHex(bytes, most);
      case "ASCII85":
        return decodeAscii85(bytes, most);
      default:
        return decodeRunLength(bytes, most);
    }
  }, data);
}

/** Bytes whose number shows only as they come. */
class Output {
  private bytes: Uint8Array;
  private size = 0;

  constructor(
    expected: number,
    private readonly limit: number,
  ) {
    // `expected` is only a guess to save growing. The limit itself is kept by reserve, even where
    // these 16 bytes exceed it.
    this.bytes = new Uint8Array(Math.max(16, Math.min(expected, limit)));
  }

  add(...values: readonly number[]): void {
    this.reserve(values.length);
    for (const value of values) this.bytes[this.size++] = value;
  }

  addAll(values: Uint8Array): void {
    this.reserve(values.length);
    this.bytes.set(values, this.size);
    this.size += values.length;
  }

  repeat(value: number, count: number): void {
    this.reserve(count);
    this.bytes.fill(value, this.size, this.size + count);
    this.size += count;
  }

  result(): Uint8Array {
    // A view of the buffer, not a copy.
    return this.bytes.subarray(0, this.size);
  }

  /**
   * Has to run before each write, since a typed array silently drops what is written past its end.
   * Doubling keeps the copying rare: 16 full bytes grow to 32 for one more, or to 20 if that is
   * the limit.
   */
  private reserve(count: number): void {
    const needed = this.size + count;
    if (needed > this.limit) throw new Error("too large");
    if (needed <= this.bytes.length) return;
    const grown = new Uint8Array(Math.max(needed, Math.min(2 * this.bytes.length, this.limit)));
    grown.set(this.bytes.subarray(0, this.size));
    this.bytes = grown;
  }
}

function decodeAsciiHex(data: Uint8Array, limit: number): Uint8Array {
  const out = new Output((data.length >> 1) + 1, limit);
  let half = "";
  for (const byte of data) {
    if (byte === 0x3e) break;
    if (byte <= 32) continue;
    const digit = String.fromCharCode(byte);
    if (!/[\da-f]/i.test(digit)) throw new Error("bad hex");
    if (half === "") half = digit;
    else {
      out.add(Number.parseInt(half + digit, 16));
      half = "";
    }
  }
  // An odd last digit is the high half of a byte.
  if (half !== "") out.add(Number.parseInt(`${half}0`, 16));
  return out.result();
}

function decodeAscii85(data: Uint8Array, limit: number): Uint8Array {
  const out = new Output(Math.ceil((data.length * 4) / 5) + 4, limit);
  let value = 0;
  let digits = 0;
  const bytesOf = (group: number) => [24, 16, 8, 0].map((shift) => Math.floor(group / 2 ** shift) & 0xff);
  // The opening <~ is optional, and a ~ ends the data.
  for (let at = data[0] === 0x3c && data[1] === 0x7e ? 2 : 0; at < data.length && data[at] !== 0x7e; at++) {
    const byte = data[at];
    if (byte <= 32) continue;
    // Inside a group, z gets past this and fails the range check below.
    if (byte === 0x7a && digits === 0) {
      out.repeat(0, 4);
      continue;
    }
    if (byte < 0x21 || byte > 0x75) throw new Error("bad a85");
    value = value * 85 + byte - 0x21;
    if (++digits < 5) continue;
    // Five digits reach 85 ** 5 - 1 = 4,437,053,124, more than four bytes hold.
    if (value > 0xffffffff) throw new Error("bad a85");
    out.add(...bytesOf(value));
    value = 0;
    digits = 0;
  }
  if (digits === 1) throw new Error("bad a85");
  if (digits > 1) {
    // A rest of n digits stands for n - 1 bytes. Filling up with the highest digit, 84, makes up
    // for the digits left out, so that the bytes kept don't come out one too low.
    for (let i = digits; i < 5; i++) value = value * 85 + 84;
    out.add(...bytesOf(value).slice(0, digits - 1));
  }
  return out.result();
}

function decodeRunLength(data: Uint8Array, limit: number): Uint8Array {
  const out = new Output(2 * data.length, limit);
  for (let at = 0; at < data.length; ) {
    // 0 to 127 copies the next length + 1 bytes, 129 to 255 repeats the next byte 257 - length
    // times, and 128 ends the data. `count` is what is read, not what is written.
    const length = data[at++];
    if (length === 128) break;
    const count = length < 128 ? length + 1 : 1;
    if (at + count > data.length) throw new Error("ends early");
    if (length < 128) out.addAll(data.subarray(at, at + count));
    else out.repeat(data[at], 257 - length);
    at += count;
  }
  return out.result();
}

const CLEAR = 256;
const END = 257;
const MAX_CODES = 4096;

/** Most files widen their codes one code early. Data without an end gives what it held. */
function decodeLzw(data: Uint8Array, limit: number, changesEarly = true): Uint8Array {
  const out = new Output(4 * data.length, limit);
  const early = changesEarly ? 1 : 0;
  // Each entry is an earlier one with a byte after it.
  const before = new Uint16Array(MAX_CODES);
  const last = new Uint8Array(MAX_CODES);
  const lengths = new Uint16Array(MAX_CODES).fill(1);
  for (let code = 0; code < CLEAR; code++) last[code] = code;
  let next = END + 1;
  let width = 9;
  // -1 means that no code came since the start or a clear. The next one must then be a plain byte,
  // and it adds no entry.
  let previous = -1;
  let hold = 0;
  let bits = 0;

  // Entries lead from their last byte to the first, so the text is filled from its end.
  const textOf = (code: number): Uint8Array => {
    const bytes = new Uint8Array(lengths[code]);
    for (let at = bytes.length - 1, entry = code; at >= 0; at--) {
      bytes[at] = last[entry];
      entry = before[entry];
    }
    return bytes;
  };
  for (const byte of data) {
    // Fewer than 12 bits wait here, so with the new byte 20 are enough. A code has at least nine
    // bits, so one byte completes at most one.
    hold = ((hold << 8) | byte) & 0xfffff;
    bits += 8;
    if (bits < width) continue;
    bits -= width;
    const code = (hold >> bits) & ((1 << width) - 1);
    if (code === END) break;
    if (code === CLEAR) {
      next = END + 1;
      width = 9;
      previous = -1;
      continue;
    }
    // A code equal to `next` names the entry that is only now being made: the previous text and
    // its own first byte. After "-", code 258 thus means "--". That is why the entry is stored
    // before its text is added to the output. Higher codes have no meaning yet.
    if (previous < 0 ? code > 255 : code > next || (code === next && next === MAX_CODES)) throw new Error("bad lzw");
    if (previous >= 0 && next < MAX_CODES) {
      const first = textOf(code === next ? previous : code)[0];
      before[next] = previous;
      last[next] = first;
      lengths[next] = lengths[previous] + 1;
      next++;
    }
    out.addAll(textOf(code));
    previous = code;
    // With early change the width becomes 10 once `next` is 511, otherwise at 512. It stops at 12
    // bits, and a full table takes no more entries until a clear.
    if (next + early >= 1 << width && width < 12) width++;
  }
  return out.result();
}

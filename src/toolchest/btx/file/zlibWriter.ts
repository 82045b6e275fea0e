/** Zlib streams (RFC 1950) as tool set files and PNG pictures hold them. */

const ADLER_BASE = 65_521;
/** As many bytes as the sums can take before they have to be reduced. */
const ADLER_RUN = 5552;
const STORED_BLOCK = 65_535;
const BLOCK = 65_536;

function adler32(bytes: Uint8Array): number {
  let low = 1;
  let high = 0;
  for (let start = 0; start < bytes.length; start += ADLER_RUN) {
    const end = Math.min(bytes.length, start + ADLER_RUN);
    for (let at = start; at < end; at++) {
      low += bytes[at];
      high += low;
    }
    low %= ADLER_BASE;
    high %= ADLER_BASE;
  }
  return high * 65_536 + low;
}

/** The bytes as they are, in a zlib stream. */
export function zlibStored(bytes: Uint8Array): Uint8Array {
  const blocks = Math.max(1, Math.ceil(bytes.length / STORED_BLOCK));
  const out = new Uint8Array(2 + blocks * 5 + bytes.length + 4);
  out.set([0x78, 0x01]);
  let at = 2;
  for (let block = 0; block < blocks; block++) {
    const part = bytes.subarray(block * STORED_BLOCK, (block + 1) * STORED_BLOCK);
    const view = new DataView(out.buffer, at);
    view.setUint8(0, block === blocks - 1 ? 1 : 0);
    view.setUint16(1, part.length, true);
    view.setUint16(3, ~part.length & 0xffff, true);
    out.set(part, at + 5);
    at += 5 + part.length;
  }
  new DataView(out.buffer).setUint32(at, adler32(bytes));
  return out;
}

const MIN_MATCH = 3;
const MAX_MATCH = 258;
const WINDOW = 32_768;
const MAX_CHAIN = 48;
const END_OF_BLOCK = 256;

/** Compresses with the fixed codes of RFC 1951: quick, and the same bytes everywhere. */
export function deflateFixed(bytes: Uint8Array): Uint8Array {
  const out = new BitWriter(Math.max(64, (bytes.length >> 1) + 64));
  out.put(0x78, 8);
  out.put(0x5e, 8);
  const matches = new MatchFinder(bytes);
  let start = 0;
  do {
    const end = Math.min(bytes.length, start + BLOCK);
    out.put(end === bytes.length ? 1 : 0, 1);
    out.put(1, 2);
    for (let at = start; at < end; ) {
      const length = matches.longest(at, end);
      if (length < MIN_MATCH) {
        out.symbol(bytes[at]);
        matches.insert(at++);
        continue;
      }
      out.match(length, matches.distance);
      for (const next = at + length; at < next; at++) matches.insert(at);
    }
    out.symbol(END_OF_BLOCK);
    start = end;
  } while (start < bytes.length);
  return out.finish(adler32(bytes));
}

/** Finds what stood already within the last 32 KiB. */
class MatchFinder {
  /** How far back the last match found lies. */
  distance = 0;
  /** The latest position of each hash, and for each position the one before it with the same hash. */
  private readonly latest = new Int32Array(WINDOW).fill(-1);
  private readonly earlier = new Int32Array(WINDOW).fill(-1);

  constructor(private readonly bytes: Uint8Array) {}

  insert(at: number): void {
    if (at + MIN_MATCH > this.bytes.length) return;
    const hash = this.hash(at);
    this.earlier[at & (WINDOW - 1)] = this.latest[hash];
    this.latest[hash] = at;
  }

  longest(at: number, end: number): number {
    const { bytes } = this;
    const most = Math.min(MAX_MATCH, end - at);
    if (most < MIN_MATCH) return 0;
    let best = 0;
    let candidate = this.latest[this.hash(at)];
    for (let tried = 0; tried < MAX_CHAIN && candidate >= 0 && at - candidate <= WINDOW; tried++) {
      if (bytes[candidate + best] === bytes[at + best]) {
        let length = 0;
        while (length < most && bytes[candidate + length] === bytes[at + length]) length++;
        if (length > best) {
          best = length;
          this.distance = at - candidate;
        }
        if (best === most) break;
      }
      const next = this.earlier[candidate & (WINDOW - 1)];
      if (next >= candidate) break;
      candidate = next;
    }
    return best;
  }

  private hash(at: number): number {
    const { bytes } = this;
    return ((bytes[at] << 10) ^ (bytes[at + 1] << 5) ^ bytes[at + 2]) & (WINDOW - 1);
  }
}

/** Code, extra bits and first value of the lengths or distances (RFC 1951, section 3.2.5). */
interface ValueCodes {
  readonly starts: readonly number[];
  readonly extraBits: readonly number[];
}

/** Every `perSize` codes the range that one of them covers doubles. */
function valueCodes(first: number, count: number, perSize: number): ValueCodes {
  const starts: number[] = [];
  const extraBits: number[] = [];
  for (let code = 0, start = first; code < count; code++) {
    const extra = Math.max(0, Math.floor(code / perSize) - 1);
    starts.push(start);
    extraBits.push(extra);
    start += 1 << extra;
  }
  return { starts, extraBits };
}

const LENGTHS = valueCodes(MIN_MATCH, 28, 4);
const DISTANCES = valueCodes(1, 30, 2);

function codeOf({ starts }: ValueCodes, value: number): number {
  let code = starts.length - 1;
  while (starts[code] > value) code--;
  return code;
}

class BitWriter {
  private bytes: Uint8Array;
  private size = 0;
  private hold = 0;
  private bits = 0;

  constructor(room: number) {
    this.bytes = new Uint8Array(room);
  }

  /** The lowest bit first. */
  put(value: number, count: number): void {
    this.hold |= value << this.bits;
    this.bits += count;
    while (this.bits >= 8) {
      this.byte(this.hold & 0xff);
      this.hold >>>= 8;
      this.bits -= 8;
    }
  }

  /** A literal, the end of a block or a length, in its fixed code. */
  symbol(symbol: number): void {
    if (symbol < 144) this.code(0x30 + symbol, 8);
    else if (symbol < 256) this.code(0x190 + symbol - 144, 9);
    else if (symbol < 280) this.code(symbol - 256, 7);
    else this.code(0xc0 + symbol - 280, 8);
  }

  match(length: number, distance: number): void {
    if (length === MAX_MATCH) this.symbol(285);
    else {
      const code = codeOf(LENGTHS, length);
      this.symbol(257 + code);
      this.put(length - LENGTHS.starts[code], LENGTHS.extraBits[code]);
    }
    const code = codeOf(DISTANCES, distance);
    this.code(code, 5);
    this.put(distance - DISTANCES.starts[code], DISTANCES.extraBits[code]);
  }

  finish(checksum: number): Uint8Array {
    if (this.bits > 0) this.put(0, 8 - this.bits);
    for (const shift of [24, 16, 8, 0]) this.byte((checksum >>> shift) & 0xff);
    return this.bytes.slice(0, this.size);
  }

  /** Codes are read from their highest bit. */
  private code(code: number, length: number): void {
    let reversed = 0;
    for (let bit = 0; bit < length; bit++) reversed |= ((code >> bit) & 1) << (length - 1 - bit);
    this.put(reversed, length);
  }

  private byte(value: number): void {
    if (this.size === this.bytes.length) {
      const grown = new Uint8Array(2 * this.size);
      grown.set(this.bytes);
      this.bytes = grown;
    }
    this.bytes[this.size++] = value;
  }
}

import { type DeflateTables, FAST_BITS, fixedTables, type HuffmanTable, huffman, MAX_CODE_BITS } from "./huffman";

/** The largest decoded object stream, cross-reference stream or requested stream. */
export const MAX_DECODED_BYTES = 64 * 1024 * 1024;

const FAST_MASK = (1 << FAST_BITS) - 1;
const END_OF_BLOCK = 256;

// RFC 1951, sections 3.2.5 and 3.2.7.
const LENGTH_BASE = [
  3, 4, 5, 6, 7, 8, 9, 10, 11, 13, 15, 17, 19, 23, 27, 31, 35, 43, 51, 59, 67, 83, 99, 115, 131, 163, 195, 227, 258,
];
const LENGTH_EXTRA = [0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2, 2, 3, 3, 3, 3, 4, 4, 4, 4, 5, 5, 5, 5, 0];
const DIST_BASE = [
  1, 2, 3, 4, 5, 7, 9, 13, 17, 25, 33, 49, 65, 97, 129, 193, 257, 385, 513, 769, 1025, 1537, 2049, 3073, 4097, 6145,
  8193, 12289, 16385, 24577,
];
const DIST_EXTRA = [0, 0, 0, 0, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5, 6, 6, 7, 7, 8, 8, 9, 9, 10, 10, 11, 11, 12, 12, 13, 13];
const CL_ORDER = [16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15];

/** Deflate data that breaks the format, or that decodes to more than the caller's limit. */
export class InflateError extends Error {
  override readonly name = "InflateError";
  /** What was decoded until then, in bytes. */
  decodedBytes = 0;

  constructor(
    message: string,
    readonly isTooLarge = false,
  ) {
    super(message);
  }
}

/** Filled in by `inflate` only when the final block was decoded whole. */
export interface InflateCompletion {
  complete: boolean;
  /** The position after the last input byte that was read. */
  end: number;
}

/** Thrown where the input ends early, which isn't an error: what was decoded until then is the result. */
class EndOfData extends Error {}

/** Decodes zlib or raw deflate data. Checksums aren't read, and input that ends early gives what it held. */
export function inflate(data: Uint8Array, limit = MAX_DECODED_BYTES, done?: InflateCompletion): Uint8Array {
  const inflater = new Inflater(data, deflateStart(data), limit);
  try {
    inflater.blocks();
    if (done) {
      done.complete = true;
      done.end = inflater.position;
    }
  } catch (error) {
    if (error instanceof InflateError) error.decodedBytes = inflater.size;
    if (!(error instanceof EndOfData)) throw error;
  }
  return inflater.result();
}

/**
 * What can be decoded of broken data, up to the place from which nothing makes sense. It is the same as the renderer gets:
 * both go on where a repetition reaches back too far, with zeros in its place.
 */
export function inflateBroken(data: Uint8Array, limit = MAX_DECODED_BYTES): Uint8Array {
  const inflater = new Inflater(data, deflateStart(data), limit, true);
  try {
    inflater.blocks();
  } catch (error) {
    const isBreak = error instanceof EndOfData || (error instanceof InflateError && !error.isTooLarge);
    if (!isBreak) throw error;
  }
  return inflater.result();
}

/** Passes over a zlib header and the identifier of a preset dictionary. */
function deflateStart(data: Uint8Array): number {
  const isZlib = data.length >= 2 && (data[0] & 15) === 8 && (data[0] * 256 + data[1]) % 31 === 0;
  if (!isZlib) return 0;
  return data[1] & 32 ? 6 : 2;
}

class Inflater {
  /** Bits loaded but not yet used, the next one lowest. */
  private hold = 0;
  private bits = 0;
  private out: Uint8Array;
  /** How much was decoded. */
  size = 0;

  constructor(
    private readonly data: Uint8Array,
    private pos: number,
    private readonly limit: number,
    private readonly isBroken = false,
  ) {
    this.out = new Uint8Array(Math.min(limit, Math.max(1024, data.length * 4)));
  }

  /** The position after the last byte of which a bit was used. */
  get position(): number {
    return this.pos - (this.bits >> 3);
  }

  result(): Uint8Array {
    return this.out.slice(0, this.size);
  }

  blocks(): void {
    for (let final = 0; !final; ) {
      final = this.take(1);
      const type = this.take(2);
      if (type === 0) this.stored();
      else if (type === 1) this.compressed(fixedTables());
      else if (type === 2) this.compressed(this.dynamicTables());
      else throw new InflateError("bad block type");
    }
  }

  private stored(): void {
    this.pos = this.position;
    this.hold = 0;
    this.bits = 0;
    if (this.pos + 4 > this.data.length) throw new EndOfData();
    const length = this.data[this.pos] | (this.data[this.pos + 1] << 8);
    const bytes = this.data.subarray(this.pos + 4, this.pos + 4 + length);
    this.reserve(bytes.length);
    this.out.set(bytes, this.size);
    this.size += bytes.length;
    this.pos += 4 + bytes.length;
    if (bytes.length < length) throw new EndOfData();
  }

  private dynamicTables(): DeflateTables {
    const literalCount = this.take(5) + 257;
    const distanceCount = this.take(5) + 1;
    const codeLengthCount = this.take(4) + 4;
    if (literalCount > 286 || distanceCount > 30) throw new InflateError("bad table");
    const codeLengths = new Uint8Array(CL_ORDER.length);
    for (let i = 0; i < codeLengthCount; i++) codeLengths[CL_ORDER[i]] = this.take(3);
    const lengths = this.codeLengths(huffman(codeLengths), literalCount + distanceCount);
    return {
      literals: huffman(lengths, literalCount),
      distances: huffman(lengths.subarray(literalCount)),
    };
  }

  private codeLengths(table: HuffmanTable, count: number): Uint8Array {
    const lengths = new Uint8Array(count);
    for (let i = 0; i < count; ) {
      const symbol = this.symbol(table);
      if (symbol < 16) {
        lengths[i++] = symbol;
        continue;
      }
      if (symbol === 16 && i === 0) throw new InflateError("bad repeat");
      const value = symbol === 16 ? lengths[i - 1] : 0;
      const repeat = this.repeatCount(symbol);
      if (i + repeat > count) throw new InflateError("bad repeat");
      lengths.fill(value, i, i + repeat);
      i += repeat;
    }
    return lengths;
  }

  private repeatCount(symbol: number): number {
    if (symbol === 16) return 3 + this.take(2);
    return symbol === 17 ? 3 + this.take(3) : 11 + this.take(7);
  }

  private compressed({ literals, distances }: DeflateTables): void {
    for (;;) {
      const symbol = this.symbol(literals);
      if (symbol < END_OF_BLOCK) {
        if (this.size === this.out.length) this.reserve(1);
        this.out[this.size++] = symbol;
      } else if (symbol === END_OF_BLOCK) {
        return;
      } else {
        this.match(symbol - END_OF_BLOCK - 1, distances);
      }
    }
  }

  private match(lengthCode: number, distances: HuffmanTable): void {
    if (lengthCode >= LENGTH_BASE.length) throw new InflateError("bad length");
    const length = LENGTH_BASE[lengthCode] + this.take(LENGTH_EXTRA[lengthCode]);
    const distanceCode = this.symbol(distances);
    if (distanceCode >= DIST_BASE.length) throw new InflateError("bad distance");
    const distance = DIST_BASE[distanceCode] + this.take(DIST_EXTRA[distanceCode]);
    if (distance > this.size && !this.isBroken) throw new InflateError("distance too far");
    this.reserve(length);
    const { out } = this;
    const end = this.size + length;
    for (let at = this.size; at < end; at++) out[at] = out[at - distance]; // an overlap repeats the pattern
    this.size = end;
  }

  private symbol(table: HuffmanTable): number {
    this.load();
    const entry = table.fast[this.hold & FAST_MASK];
    return entry ? this.use(entry & 15, entry >> 4) : this.longSymbol(table);
  }

  /** Looks a code up bit by bit: one that the fast table lacks is long, cut off or unknown. */
  private longSymbol({ counts, symbols }: HuffmanTable): number {
    let code = 0;
    let first = 0;
    let index = 0;
    for (let length = 1; length <= MAX_CODE_BITS; length++) {
      if (length > this.bits) throw new EndOfData();
      code |= (this.hold >> (length - 1)) & 1;
      const place = code - first;
      if (place >= 0 && place < counts[length]) return this.use(length, symbols[index + place]);
      index += counts[length];
      first = (first + counts[length]) << 1;
      code <<= 1;
    }
    throw new InflateError("bad code");
  }

  private take(count: number): number {
    this.load();
    return this.use(count, this.hold & ((1 << count) - 1));
  }

  private use(count: number, value: number): number {
    if (count > this.bits) throw new EndOfData();
    this.hold >>>= count;
    this.bits -= count;
    return value;
  }

  /** Loads whole bytes until at least 15 bits are there, as many as any code or field takes. */
  private load(): void {
    while (this.bits < MAX_CODE_BITS && this.pos < this.data.length) {
      this.hold |= this.data[this.pos++] << this.bits;
      this.bits += 8;
    }
  }

  /** Makes room for `count` more bytes. */
  private reserve(count: number): void {
    const needed = this.size + count;
    if (needed <= this.out.length) return;
    if (needed > this.limit) throw new InflateError("inflated data too large", true);
    let room = Math.max(this.out.length, 1);
    while (room < needed) room *= 2;
    const grown = new Uint8Array(Math.min(room, this.limit));
    grown.set(this.out.subarray(0, this.size));
    this.out = grown;
  }
}

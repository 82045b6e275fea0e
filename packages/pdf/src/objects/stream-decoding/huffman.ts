/** The code table of one set of symbols. Codes are stored as deflate sends them, the first bit lowest. */
export interface HuffmanTable {
  /** How many symbols have each code length, 1 to 15. */
  readonly counts: Uint16Array;
  /** Symbols by code length, then by value: the canonical order of RFC 1951. */
  readonly symbols: Uint16Array;
  /** For every value of the next `FAST_BITS` bits: symbol * 16 + code length, or 0 when the code is longer. */
  readonly fast: Uint16Array;
}

export const MAX_CODE_BITS = 15;
export const FAST_BITS = 10;
const FAST_SIZE = 1 << FAST_BITS;

/** Builds the table from the code lengths of the first `count` symbols; a length of 0 means that a symbol isn't used. */
export function huffman(lengths: ArrayLike<number>, count = lengths.length): HuffmanTable {
  const counts = new Uint16Array(MAX_CODE_BITS + 1);
  for (let symbol = 0; symbol < count; symbol++) counts[lengths[symbol]]++;
  counts[0] = 0;
  const offsets = new Uint16Array(MAX_CODE_BITS + 2);
  for (let length = 1; length <= MAX_CODE_BITS; length++) offsets[length + 1] = offsets[length] + counts[length];
  const symbols = new Uint16Array(offsets[MAX_CODE_BITS + 1]);
  for (let symbol = 0; symbol < count; symbol++) {
    if (lengths[symbol] > 0) symbols[offsets[lengths[symbol]]++] = symbol;
  }
  return { counts, symbols, fast: fastTable(counts, symbols) };
}

function fastTable(counts: Uint16Array, symbols: Uint16Array): Uint16Array {
  const fast = new Uint16Array(FAST_SIZE);
  let code = 0;
  let index = 0;
  for (let length = 1; length <= FAST_BITS; length++) {
    for (let i = 0; i < counts[length]; i++, code++, index++) {
      if (code >> length) return fast; // more codes than fit: the lengths are damaged
      const entry = symbols[index] * 16 + length;
      for (let bits = reversed(code, length); bits < FAST_SIZE; bits += 1 << length) fast[bits] = entry;
    }
    code <<= 1;
  }
  return fast;
}

function reversed(code: number, length: number): number {
  let bits = 0;
  for (let i = 0; i < length; i++) bits |= ((code >> i) & 1) << (length - 1 - i);
  return bits;
}

export interface DeflateTables {
  readonly literals: HuffmanTable;
  readonly distances: HuffmanTable;
}

let fixed: DeflateTables | undefined;

/** The tables of blocks that bring none, built once. Distance codes 30 and 31 stand for nothing and match no code. */
export function fixedTables(): DeflateTables {
  fixed ??= {
    literals: huffman(Array.from({ length: 288 }, (_, symbol) => fixedLength(symbol))),
    distances: huffman(new Uint8Array(30).fill(5)),
  };
  return fixed;
}

function fixedLength(symbol: number): number {
  if (symbol < 144) return 8;
  if (symbol < 256) return 9;
  return symbol < 280 ? 7 : 8;
}

/** An opening bracket and the one that closes it, as code points. */
export type BracketPair = readonly [opener: number, closer: number];

const SINGLE_PAIRS: readonly BracketPair[] = [
  [0x0028, 0x0029],
  [0x005b, 0x005d],
  [0x007b, 0x007d],
  [0x0f3a, 0x0f3b],
  [0x0f3c, 0x0f3d],
  [0x169b, 0x169c],
  [0x2045, 0x2046],
  [0x207d, 0x207e],
  [0x208d, 0x208e],
  [0x2308, 0x2309],
  [0x230a, 0x230b],
  [0x2329, 0x232a],
  [0x27c5, 0x27c6],
  // Brackets with ticks pair crosswise, by the corner of the tick.
  [0x298d, 0x2990],
  [0x298f, 0x298e],
  [0x29d8, 0x29d9],
  [0x29da, 0x29db],
  [0x29fc, 0x29fd],
  [0x3008, 0x3009],
  [0x300a, 0x300b],
  [0x300c, 0x300d],
  [0x300e, 0x300f],
  [0x3010, 0x3011],
  [0xfe59, 0xfe5a],
  [0xfe5b, 0xfe5c],
  [0xfe5d, 0xfe5e],
  [0xff08, 0xff09],
  [0xff3b, 0xff3d],
  [0xff5b, 0xff5d],
  [0xff5f, 0xff60],
  [0xff62, 0xff63],
];

/** First and last code point of the runs in which openers and closers alternate. */
const PAIR_RUNS: readonly BracketPair[] = [
  [0x2768, 0x2775],
  [0x27e6, 0x27ef],
  [0x2983, 0x298c],
  [0x2991, 0x2998],
  [0x2e22, 0x2e29],
  [0x3014, 0x301b],
];

/** The Bidi_Paired_Bracket pairs of Unicode's BidiBrackets.txt. */
const BRACKET_PAIRS: readonly BracketPair[] = [...SINGLE_PAIRS, ...PAIR_RUNS.flatMap(pairsOfRun)];

function pairsOfRun([first, last]: BracketPair): BracketPair[] {
  return Array.from({ length: (last - first + 1) / 2 }, (_, index) => [first + 2 * index, first + 2 * index + 1]);
}

/** The code point that a bracket is compared by: the two angle brackets of the technical block equal the CJK ones. */
export function canonicalBracket(codePoint: number): number {
  if (codePoint === 0x2329) return 0x3008;
  if (codePoint === 0x232a) return 0x3009;
  return codePoint;
}

/** From each opener to its closer, both in canonical form. */
export const CLOSER_OF_OPENER: ReadonlyMap<number, number> = new Map(
  BRACKET_PAIRS.map(([opener, closer]) => [canonicalBracket(opener), canonicalBracket(closer)]),
);

/** The closers in canonical form. */
export const CLOSING_BRACKETS: ReadonlySet<number> = new Set(CLOSER_OF_OPENER.values());

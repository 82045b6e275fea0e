import { BLOCK_BYTES, cbcDecrypt, type DecryptBlock, fitsBlocks } from "./cbc";

/** The tables of FIPS 46-3. Bits are counted from 1, the most significant first. */
const INITIAL = [58, 60, 62, 64, 57, 59, 61, 63].flatMap((first) => [0, 1, 2, 3, 4, 5, 6, 7].map((i) => first - 8 * i));
const FINAL = INITIAL.map((_, index) => INITIAL.indexOf(index + 1) + 1);
const KEY_HALVES = [
  ...[57, 49, 41, 33, 25, 17, 9, 1, 58, 50, 42, 34, 26, 18, 10, 2, 59, 51, 43, 35, 27, 19, 11, 3, 60, 52, 44, 36],
  ...[63, 55, 47, 39, 31, 23, 15, 7, 62, 54, 46, 38, 30, 22, 14, 6, 61, 53, 45, 37, 29, 21, 13, 5, 28, 20, 12, 4],
];
const ROUND_KEY = [
  ...[14, 17, 11, 24, 1, 5, 3, 28, 15, 6, 21, 10, 23, 19, 12, 4, 26, 8, 16, 7, 27, 20, 13, 2],
  ...[41, 52, 31, 37, 47, 55, 30, 40, 51, 45, 33, 48, 44, 49, 39, 56, 34, 53, 46, 42, 50, 36, 29, 32],
];
const ROTATIONS = [1, 1, 2, 2, 2, 2, 2, 2, 1, 2, 2, 2, 2, 2, 2, 1];
const ROUND_BITS = [
  ...[16, 7, 20, 21, 29, 12, 28, 17, 1, 15, 23, 26, 5, 18, 31, 10],
  ...[2, 8, 24, 14, 32, 27, 3, 9, 19, 13, 30, 6, 22, 11, 4, 25],
];
/** Each box as four rows of sixteen. */
const BOXES = [
  "e4d12fb83a6c59070f74e2d1a6cb953841e8d62bfc973a50fc8249175b3ea06d",
  "f18e6b34972dc05a3d47f28ec01a69b50e7ba4d158c6932fd8a13f42b67c05e9",
  "a09e63f51dc7b428d709346a285ecbf1d6498f30b12c5ae71ad069874fe3b52c",
  "7de3069a1285bc4fd8b56f03472c1ae9a690cb7df13e52843f06a1d8945bc72e",
  "2c417ab6853fd0e9eb2c47d150fa3986421bad78f9c5630eb8c71e2d6f09a453",
  "c1af92680d34e75baf427c9561de0b389ef528c3704a1db6432c95fabe17608d",
  "4b2ef08d3c975a61d0b7491ae35c2f8614bdc37eaf6805926bd814a7950fe23c",
  "d2846fb1a93e50c71fd8a374c56b0e927b419ce206adf35821e74a8dfc90356b",
];

/** What each box adds to a round, for each six bits that go into it. */
const ROUND_TABLES = BOXES.map((box, index) =>
  Int32Array.from({ length: 64 }, (_, six) => {
    const row = ((six >> 4) & 2) | (six & 1);
    const four = Number.parseInt(box[row * 16 + ((six >> 1) & 15)]!, 16);
    const bits = ROUND_BITS.map((from) => {
      const place = from - 1 - 4 * index;
      return place >= 0 && place < 4 ? (four >> (3 - place)) & 1 : 0;
    });
    return bits.reduce<number>((word, bit) => (word << 1) | bit, 0);
  }),
);

/** Sixteen round keys of eight times six bits. */
export type RoundKeys = readonly Uint8Array[];

const bitsOf = (bytes: Uint8Array) => Array.from(bytes, (byte) => [7, 6, 5, 4, 3, 2, 1, 0].map((i) => (byte >> i) & 1));

/** The parity bits of the key don't matter. */
export function subkeys(key: Uint8Array): RoundKeys {
  const bits = bitsOf(key).flat();
  const selected = KEY_HALVES.map((from) => bits[from - 1]!);
  let [left, right] = [selected.slice(0, 28), selected.slice(28)];
  return ROTATIONS.map((count) => {
    left = [...left.slice(count), ...left.slice(0, count)];
    right = [...right.slice(count), ...right.slice(0, count)];
    const halves = [...left, ...right];
    const round = ROUND_KEY.map((from) => halves[from - 1]!);
    return Uint8Array.from({ length: 8 }, (_, i) =>
      round.slice(6 * i, 6 * i + 6).reduce((six, bit) => (six << 1) | bit, 0),
    );
  });
}

/** Encrypts or decrypts one block. */
export function desBlock(block: Uint8Array, keys: RoundKeys, decrypt: boolean): Uint8Array {
  const start = permuted(block, INITIAL);
  let left = wordAt(start, 0);
  let right = wordAt(start, 4);
  for (let round = 0; round < 16; round++) {
    const next = left ^ roundOf(right, keys[decrypt ? 15 - round : round]!);
    left = right;
    right = next;
  }
  // The halves are swapped once more than they are worked on.
  const end = new Uint8Array(BLOCK_BYTES);
  for (let i = 0; i < 4; i++) {
    end[i] = right >>> (24 - 8 * i);
    end[i + 4] = left >>> (24 - 8 * i);
  }
  return permuted(end, FINAL);
}

function roundOf(half: number, key: Uint8Array): number {
  let word = 0;
  for (let i = 0; i < 8; i++) {
    const shift = (4 * i + 5) & 31;
    const six = ((half << shift) | (half >>> (32 - shift))) & 63;
    word |= ROUND_TABLES[i]![six ^ key[i]!]!;
  }
  return word;
}

function permuted(block: Uint8Array, table: readonly number[]): Uint8Array {
  const result = new Uint8Array(BLOCK_BYTES);
  for (let to = 0; to < 64; to++) {
    const from = table[to]! - 1;
    result[to >> 3]! |= ((block[from >> 3]! >> (7 - (from & 7))) & 1) << (7 - (to & 7));
  }
  return result;
}

function wordAt(bytes: Uint8Array, at: number): number {
  return (bytes[at]! << 24) | (bytes[at + 1]! << 16) | (bytes[at + 2]! << 8) | bytes[at + 3]!;
}

/** Takes a key of 8 bytes (DES), or of 16 or 24 (triple DES with two or three keys). */
export function desDecryptor(key: Uint8Array): DecryptBlock {
  const first = subkeys(key.subarray(0, 8));
  if (key.length === 8) return (block) => desBlock(block, first, true);
  const second = subkeys(key.subarray(8, 16));
  const third = key.length === 24 ? subkeys(key.subarray(16)) : first;
  return (block) => desBlock(desBlock(desBlock(block, third, true), second, false), first, true);
}

/** The content of an envelope is far shorter. */
const MAX_BYTES = 1024;

/** Decrypts the content of an envelope with DES (8 bytes of key) or triple DES (24). Null for lengths that don't fit. */
export function desCbcDecrypt(key: Uint8Array, vector: Uint8Array, data: Uint8Array): Uint8Array | null {
  const isKey = key.length === 8 || key.length === 24;
  if (!isKey || !fitsBlocks(vector, data) || data.length > MAX_BYTES) return null;
  return cbcDecrypt(desDecryptor(key), vector, data);
}

/**
 * AES (FIPS 197) over tables that join the S-box with the mixing of columns. A column is one 32-bit word, its row 0 on top.
 *
 * Decryption moves the rows the other way round. With the columns taken in the order 0, 3, 2, 1 it moves them as encryption
 * does, so both run through `runRounds`: a decrypting cipher keeps its round keys in that order and `decryptColumns`
 * hands the state over in it.
 */
interface Cipher {
  readonly keys: Int32Array;
  /** For each row, what a byte there adds to its column after the S-box. */
  readonly mixed: MixedTables;
  readonly box: Uint8Array;
}

interface MixedTables {
  readonly t0: Int32Array;
  readonly t1: Int32Array;
  readonly t2: Int32Array;
  readonly t3: Int32Array;
}

const { box: BOX, inverse: INVERSE_BOX } = makeBoxes();
const ENCRYPT_TABLES = mixedTables(BOX, [2, 1, 1, 3]);
const DECRYPT_TABLES = mixedTables(INVERSE_BOX, [14, 9, 13, 11]);

/** Multiplication in GF(2^8) with the polynomial x^8 + x^4 + x^3 + x + 1. */
function multiply(a: number, b: number): number {
  let product = 0;
  for (let factor = a, rest = b; rest > 0; rest >>= 1) {
    if (rest & 1) product ^= factor;
    factor = (factor << 1) ^ (factor & 0x80 ? 0x11b : 0);
  }
  return product;
}

function makeBoxes(): { box: Uint8Array; inverse: Uint8Array } {
  const box = new Uint8Array(256);
  const inverse = new Uint8Array(256);
  // 3 generates every element but 0, and 0xf6 is its inverse, so the two powers stay inverse to each other.
  let element = 1;
  let reciprocal = 1;
  for (let i = 0; i < 255; i++) {
    box[element] = affine(reciprocal);
    element = multiply(element, 3);
    reciprocal = multiply(reciprocal, 0xf6);
  }
  box[0] = affine(0);
  box.forEach((output, input) => {
    inverse[output] = input;
  });
  return { box, inverse };
}

function affine(value: number): number {
  const doubled = value | (value << 8);
  return (value ^ (doubled >> 4) ^ (doubled >> 5) ^ (doubled >> 6) ^ (doubled >> 7) ^ 0x63) & 255;
}

function mixedTables(box: Uint8Array, factors: readonly [number, number, number, number]): MixedTables {
  const rotated = (bits: number) =>
    Int32Array.from(box, (value) => {
      const [a, b, c, d] = factors.map((factor) => multiply(value, factor)) as [number, number, number, number];
      const column = (a << 24) | (b << 16) | (c << 8) | d;
      return bits === 0 ? column : (column >>> bits) | (column << (32 - bits));
    });
  return { t0: rotated(0), t1: rotated(8), t2: rotated(16), t3: rotated(24) };
}

/** The round keys of a key of 16, 24 or 32 bytes: 16 bytes for each of its 10, 12 or 14 rounds and 16 more. */
export function aesExpandKey(key: Uint8Array): Uint8Array {
  if (![16, 24, 32].includes(key.length)) throw new RangeError("an AES key has 16, 24 or 32 bytes");
  const keyWords = key.length / 4;
  const expanded = new Uint8Array(16 * (keyWords + 7));
  expanded.set(key);
  let roundConstant = 1;
  for (let word = keyWords; word < expanded.length / 4; word++) {
    const at = 4 * word;
    let last = expanded.slice(at - 4, at);
    if (word % keyWords === 0) {
      last = Uint8Array.of(BOX[last[1]!]! ^ roundConstant, BOX[last[2]!]!, BOX[last[3]!]!, BOX[last[0]!]!);
      roundConstant = multiply(roundConstant, 2);
    } else if (keyWords === 8 && word % keyWords === 4) {
      last = last.map((value) => BOX[value]!);
    }
    for (let i = 0; i < 4; i++) expanded[at + i] = expanded[at + i - key.length]! ^ last[i]!;
  }
  return expanded;
}

function viewOf(bytes: Uint8Array): DataView {
  return new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
}

function encryptingCipher(roundKeys: Uint8Array): Cipher {
  const view = viewOf(roundKeys);
  const keys = Int32Array.from({ length: roundKeys.length / 4 }, (_, i) => view.getInt32(4 * i));
  return { keys, mixed: ENCRYPT_TABLES, box: BOX };
}

/** The same rounds backwards; the keys between the first and the last are unmixed, since the tables mix after adding them. */
function decryptingCipher(roundKeys: Uint8Array): Cipher {
  const forward = encryptingCipher(roundKeys).keys;
  const { t0, t1, t2, t3 } = DECRYPT_TABLES;
  const unmix = (column: number) =>
    t0[BOX[column >>> 24]!]! ^
    t1[BOX[(column >>> 16) & 255]!]! ^
    t2[BOX[(column >>> 8) & 255]!]! ^
    t3[BOX[column & 255]!]!;
  const rounds = forward.length / 4 - 1;
  const keys = forward.map((_, i) => {
    const round = i >> 2;
    const column = forward[4 * (rounds - round) + (-i & 3)]!;
    return round === 0 || round === rounds ? column : unmix(column);
  });
  return { keys, mixed: DECRYPT_TABLES, box: INVERSE_BOX };
}

function runRounds({ keys, mixed: { t0, t1, t2, t3 }, box }: Cipher, columns: Int32Array): void {
  let a = columns[0]! ^ keys[0]!;
  let b = columns[1]! ^ keys[1]!;
  let c = columns[2]! ^ keys[2]!;
  let d = columns[3]! ^ keys[3]!;
  const last = keys.length - 4;
  for (let k = 4; k < last; k += 4) {
    const nextA = t0[a >>> 24]! ^ t1[(b >>> 16) & 255]! ^ t2[(c >>> 8) & 255]! ^ t3[d & 255]! ^ keys[k]!;
    const nextB = t0[b >>> 24]! ^ t1[(c >>> 16) & 255]! ^ t2[(d >>> 8) & 255]! ^ t3[a & 255]! ^ keys[k + 1]!;
    const nextC = t0[c >>> 24]! ^ t1[(d >>> 16) & 255]! ^ t2[(a >>> 8) & 255]! ^ t3[b & 255]! ^ keys[k + 2]!;
    d = t0[d >>> 24]! ^ t1[(a >>> 16) & 255]! ^ t2[(b >>> 8) & 255]! ^ t3[c & 255]! ^ keys[k + 3]!;
    a = nextA;
    b = nextB;
    c = nextC;
  }
  columns[0] = substitute(box, a, b, c, d) ^ keys[last]!;
  columns[1] = substitute(box, b, c, d, a) ^ keys[last + 1]!;
  columns[2] = substitute(box, c, d, a, b) ^ keys[last + 2]!;
  columns[3] = substitute(box, d, a, b, c) ^ keys[last + 3]!;
}

/** A column of the last round, which does not mix: its rows come from the four columns given. */
function substitute(box: Uint8Array, a: number, b: number, c: number, d: number): number {
  return (box[a >>> 24]! << 24) | (box[(b >>> 16) & 255]! << 16) | (box[(c >>> 8) & 255]! << 8) | box[d & 255]!;
}

function encryptColumns(cipher: Cipher, view: DataView, offset: number, columns: Int32Array): void {
  for (let i = 0; i < 4; i++) columns[i]! ^= view.getInt32(offset + 4 * i);
  runRounds(cipher, columns);
}

function decryptColumns(cipher: Cipher, view: DataView, offset: number, columns: Int32Array): void {
  for (let i = 0; i < 4; i++) columns[-i & 3] = view.getInt32(offset + 4 * i);
  runRounds(cipher, columns);
  const second = columns[1]!;
  columns[1] = columns[3]!;
  columns[3] = second;
}

/** Encrypts a state of 16 bytes in place. */
export function aesEncryptBlock(roundKeys: Uint8Array, state: Uint8Array): void {
  const columns = new Int32Array(4);
  const view = viewOf(state);
  encryptColumns(encryptingCipher(roundKeys), view, 0, columns);
  for (let i = 0; i < 4; i++) view.setInt32(4 * i, columns[i]!);
}

/** Decrypts a state of 16 bytes in place. */
export function aesDecryptBlock(roundKeys: Uint8Array, state: Uint8Array): void {
  const columns = new Int32Array(4);
  const view = viewOf(state);
  decryptColumns(decryptingCipher(roundKeys), view, 0, columns);
  for (let i = 0; i < 4; i++) view.setInt32(4 * i, columns[i]!);
}

function vectorColumns(vector: Uint8Array): Int32Array {
  const view = viewOf(vector);
  return Int32Array.of(view.getInt32(0), view.getInt32(4), view.getInt32(8), view.getInt32(12));
}

/** CBC over the whole blocks of the data; a partial last block is dropped, so callers add their padding first. */
export function aesCbcEncrypt(key: Uint8Array, vector: Uint8Array, data: Uint8Array): Uint8Array {
  const cipher = encryptingCipher(aesExpandKey(key));
  const output = new Uint8Array(data.length - (data.length % 16));
  const input = viewOf(data);
  const written = viewOf(output);
  const chain = vectorColumns(vector);
  for (let offset = 0; offset < output.length; offset += 16) {
    encryptColumns(cipher, input, offset, chain);
    for (let i = 0; i < 4; i++) written.setInt32(offset + 4 * i, chain[i]!);
  }
  return output;
}

/** CBC over the whole blocks of the data. Padding (PKCS#7) is removed on request, and only when it is well formed. */
export function aesCbcDecrypt(
  key: Uint8Array,
  vector: Uint8Array,
  data: Uint8Array,
  removePadding: boolean,
): Uint8Array {
  const cipher = decryptingCipher(aesExpandKey(key));
  const output = new Uint8Array(data.length - (data.length % 16));
  const input = viewOf(data);
  const written = viewOf(output);
  const chain = vectorColumns(vector);
  const columns = new Int32Array(4);
  for (let offset = 0; offset < output.length; offset += 16) {
    decryptColumns(cipher, input, offset, columns);
    for (let i = 0; i < 4; i++) {
      written.setInt32(offset + 4 * i, columns[i]! ^ chain[i]!);
      chain[i] = input.getInt32(offset + 4 * i);
    }
  }
  return removePadding ? output.slice(0, output.length - paddingLength(output)) : output;
}

/** The length of well-formed padding at the end, else 0. */
function paddingLength(bytes: Uint8Array): number {
  const count = bytes.at(-1) ?? 0;
  if (count < 1 || count > 16 || count > bytes.length) return 0;
  return bytes.subarray(-count).every((value) => value === count) ? count : 0;
}

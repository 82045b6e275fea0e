/*
 * Computes SHA-256, SHA-384 and SHA-512 from constants that are derived when the module loads.
 * Each digest pads the message to whole blocks, mixes them in order into a fresh copy of its start
 * words and writes the result out big-endian. SHA-256 works on plain 32-bit words. The other two
 * share `sha512Core` and differ only in start words and output length; there a 64-bit word is two
 * signed 32-bit halves, and carries between them are passed on by hand.
 */
import { bitLength, padMessage } from "./padding";

/**
 * The constants of SHA-2 are the first 64 bits behind the point of the roots of the first primes. SHA-256 uses the upper
 * halves of the same figures. 64-bit words are kept as pairs: the upper half, then the lower.
 */
const PRIMES = firstPrimes(80);
/**
 * 80 primes give 160 halves, a pair for each of the 80 rounds of SHA-512.
 */
const ROUND_CONSTANTS = Int32Array.from(PRIMES.flatMap((prime) => rootFraction(prime, 3n)));
const SQUARE_ROOTS = Int32Array.from(PRIMES.slice(0, 16).flatMap((prime) => rootFraction(prime, 2n)));

/**
 * The primes 2 to 19 start SHA-512, and 23 to 53 start SHA-384.
 */
const SHA512_START = SQUARE_ROOTS.slice(0, 16);
const SHA384_START = SQUARE_ROOTS.slice(16, 32);
const SHA256_START = SHA512_START.filter((_, i) => i % 2 === 0);
/**
 * Even places hold the upper halves; SHA-256 has 64 rounds and needs only the first 64 of the 80.
 */
const SHA256_CONSTANTS = ROUND_CONSTANTS.filter((_, i) => i % 2 === 0).slice(0, 64);

function firstPrimes(count: number): number[] {
  const primes: number[] = [];
  for (let candidate = 2; primes.length < count; candidate++) {
    // Trying the smaller primes is enough. 2 gets in because `every` holds for an empty list.
    if (primes.every((prime) => candidate % prime !== 0)) primes.push(candidate);
  }
  return primes;
}

/** The first 64 bits of the fraction of a prime's square (degree 2) or cube (degree 3) root. */
function rootFraction(prime: number, degree: 2n | 3n): [number, number] {
  // Scaling by 2^(64 * degree) makes the whole-number root carry 64 bits of fraction.
  const target = BigInt(prime) << (64n * degree);
  // The start has to lie above the root, since the loop stops as soon as the power no longer
  // exceeds the target.
  let root = BigInt(Math.ceil(prime ** (1 / Number(degree)))) << 64n;
  // Newton's steps lead down to the whole part, and never below it.
  while (root ** degree > target) root = ((degree - 1n) * root + target / root ** (degree - 1n)) / degree;
  // `asIntN` also cuts off the whole part: the square root of 2 gives 0x16a09e667 in its upper
  // bits, of which 0x6a09e667 stays.
  return [Number(BigInt.asIntN(32, root >> 32n)), Number(BigInt.asIntN(32, root))];
}

/** The padded message of FIPS 180-4 section 5.1. */
export function shaPad(data: Uint8Array, blockSize: number, lengthFieldSize: number): Uint8Array {
  const message = padMessage(data, blockSize, lengthFieldSize);
  const view = new DataView(message.buffer);
  const { high, low } = bitLength(data.length);
  // Only the last 8 bytes of the length field are written. In the 16-byte field of SHA-512 the
  // upper 8 stay zero from the padding.
  view.setUint32(message.length - 8, high);
  view.setUint32(message.length - 4, low);
  return message;
}

function wordsToBytes(words: Int32Array): Uint8Array {
  const view = new DataView(new ArrayBuffer(4 * words.length));
  words.forEach((word, i) => {
    view.setInt32(4 * i, word);
  });
  return new Uint8Array(view.buffer);
}

export function sha256(data: Uint8Array): Uint8Array {
  const message = shaPad(data, 64, 8);
  const view = new DataView(message.buffer);
  // A copy, because `compress256` changes the state in place and the start words serve every call.
  const state = SHA256_START.slice();
  const schedule = new Int32Array(64);
  for (let offset = 0; offset < message.length; offset += 64) {
    for (let t = 0; t < 16; t++) schedule[t] = view.getInt32(offset + 4 * t);
    compress256(state, schedule);
  }
  return wordsToBytes(state);
}

function compress256(state: Int32Array, schedule: Int32Array): void {
  // The first 16 words are the block itself; the other 48 are rebuilt from them for each block.
  for (let t = 16; t < 64; t++) {
    const x = schedule[t - 15]!;
    const y = schedule[t - 2]!;
    const small0 = ((x >>> 7) | (x << 25)) ^ ((x >>> 18) | (x << 14)) ^ (x >>> 3);
    const small1 = ((y >>> 17) | (y << 15)) ^ ((y >>> 19) | (y << 13)) ^ (y >>> 10);
    schedule[t] = (schedule[t - 16]! + small0 + schedule[t - 7]! + small1) | 0;
  }
  let a = state[0]!;
  let b = state[1]!;
  let c = state[2]!;
  let d = state[3]!;
  let e = state[4]!;
  let f = state[5]!;
  let g = state[6]!;
  let h = state[7]!;
  for (let t = 0; t < 64; t++) {
    const big1 = ((e >>> 6) | (e << 26)) ^ ((e >>> 11) | (e << 21)) ^ ((e >>> 25) | (e << 7));
    // Five 32-bit terms add up exactly in a double, so a single `| 0` at the end is enough to
    // reduce the sum.
    const first = (h + big1 + ((e & f) ^ (~e & g)) + SHA256_CONSTANTS[t]! + schedule[t]!) | 0;
    const big0 = ((a >>> 2) | (a << 30)) ^ ((a >>> 13) | (a << 19)) ^ ((a >>> 22) | (a << 10));
    const second = (big0 + ((a & b) ^ (a & c) ^ (b & c))) | 0;
    h = g;
    g = f;
    f = e;
    e = (d + first) | 0;
    d = c;
    c = b;
    b = a;
    a = (first + second) | 0;
  }
  state[0]! += a;
  state[1]! += b;
  state[2]! += c;
  state[3]! += d;
  state[4]! += e;
  state[5]! += f;
  state[6]! += g;
  state[7]! += h;
}

export function sha384(data: Uint8Array): Uint8Array {
  return sha512Core(data, SHA384_START, 48);
}

export function sha512(data: Uint8Array): Uint8Array {
  return sha512Core(data, SHA512_START, 64);
}

/** The compression that SHA-384 and SHA-512 share; the initial hash value is eight 64-bit words as pairs. */
export function sha512Core(data: Uint8Array, initial: Int32Array, outputLength: number): Uint8Array {
  const message = shaPad(data, 128, 16);
  const view = new DataView(message.buffer);
  const state = initial.slice();
  // 80 words as pairs, of which each block fills the first 16 (32 halves).
  const schedule = new Int32Array(160);
  for (let offset = 0; offset < message.length; offset += 128) {
    for (let i = 0; i < 32; i++) schedule[i] = view.getInt32(offset + 4 * i);
    compress512(state, schedule);
  }
  // SHA-384 keeps 48 of the 64 bytes, which leaves out the last two state words.
  return wordsToBytes(state).slice(0, outputLength);
}

/** The lower halves are added as ordinary numbers, so that what passes 32 bits carries into the upper halves. */
function compress512(state: Int32Array, schedule: Int32Array): void {
  extendSchedule512(schedule);
  let [ah, al, bh, bl, ch, cl, dh, dl] = pairs(state, 0);
  let [eh, el, fh, fl, gh, gl, hh, hl] = pairs(state, 8);
  for (let t = 0; t < 160; t += 2) {
    // Rotations by 14, 18 and 41. Past 32 the halves trade places, so 41 becomes 9 with `el` and
    // `eh` swapped.
    const big1High = ((eh >>> 14) | (el << 18)) ^ ((eh >>> 18) | (el << 14)) ^ ((el >>> 9) | (eh << 23));
    const big1Low = ((el >>> 14) | (eh << 18)) ^ ((el >>> 18) | (eh << 14)) ^ ((eh >>> 9) | (el << 23));
    const choiceHigh = (eh & fh) ^ (~eh & gh);
    const choiceLow = (el & fl) ^ (~el & gl);
    // `>>> 0` makes each half unsigned; a negative one would falsify the carry. Five of them stay
    // far below 2^53, so the sum is exact.
    const firstLow =
      (hl >>> 0) + (big1Low >>> 0) + (choiceLow >>> 0) + (ROUND_CONSTANTS[t + 1]! >>> 0) + (schedule[t + 1]! >>> 0);
    const firstHigh = (hh + big1High + choiceHigh + ROUND_CONSTANTS[t]! + schedule[t]! + carry(firstLow)) | 0;

    const big0High = ((ah >>> 28) | (al << 4)) ^ ((al >>> 2) | (ah << 30)) ^ ((al >>> 7) | (ah << 25));
    const big0Low = ((al >>> 28) | (ah << 4)) ^ ((ah >>> 2) | (al << 30)) ^ ((ah >>> 7) | (al << 25));
    const majorityHigh = (ah & bh) ^ (ah & ch) ^ (bh & ch);
    const majorityLow = (al & bl) ^ (al & cl) ^ (bl & cl);
    // `firstLow` is cut to 32 bits here because its carry is already in `firstHigh` and would
    // count twice.
    const newLow = (firstLow >>> 0) + (big0Low >>> 0) + (majorityLow >>> 0);
    const fifthLow = (dl >>> 0) + (firstLow >>> 0);

    // The order matters: each word moves on before it is overwritten, and `eh` takes up `dh`
    // before `dh` gets its new value.
    hh = gh;
    hl = gl;
    gh = fh;
    gl = fl;
    fh = eh;
    fl = el;
    eh = (dh + firstHigh + carry(fifthLow)) | 0;
    el = fifthLow | 0;
    dh = ch;
    dl = cl;
    ch = bh;
    cl = bl;
    bh = ah;
    bl = al;
    ah = (firstHigh + big0High + majorityHigh + carry(newLow)) | 0;
    al = newLow | 0;
  }
  const working = [ah, al, bh, bl, ch, cl, dh, dl, eh, el, fh, fl, gh, gl, hh, hl];
  for (let i = 0; i < 16; i += 2) {
    const low = (state[i + 1]! >>> 0) + (working[i + 1]! >>> 0);
    // Reads the old upper half and adds the carry of the lower; both stores wrap to 32 bits.
    state[i] = state[i]! + working[i]! + carry(low);
    state[i + 1] = low;
  }
}

type FourPairs = [number, number, number, number, number, number, number, number];

function pairs(state: Int32Array, from: number): FourPairs {
  return Array.from(state.subarray(from, from + 8)) as FourPairs;
}

function carry(sum: number): number {
  // Gives the multiples of 2^32 in a sum of unsigned halves: 0x300000005 gives 3.
  return (sum / 2 ** 32) | 0;
}

function extendSchedule512(schedule: Int32Array): void {
  // `t` counts halves, so 30, 4, 14 and 32 places back are the words 15, 2, 7 and 16 back.
  for (let t = 32; t < 160; t += 2) {
    const xh = schedule[t - 30]!;
    const xl = schedule[t - 29]!;
    const yh = schedule[t - 4]!;
    const yl = schedule[t - 3]!;
    // The last term is a shift, not a rotation: the upper half takes in zeros, while the lower one
    // gets the bits that leave the upper.
    const small0High = ((xh >>> 1) | (xl << 31)) ^ ((xh >>> 8) | (xl << 24)) ^ (xh >>> 7);
    const small0Low = ((xl >>> 1) | (xh << 31)) ^ ((xl >>> 8) | (xh << 24)) ^ ((xl >>> 7) | (xh << 25));
    const small1High = ((yh >>> 19) | (yl << 13)) ^ ((yl >>> 29) | (yh << 3)) ^ (yh >>> 6);
    const small1Low = ((yl >>> 19) | (yh << 13)) ^ ((yh >>> 29) | (yl << 3)) ^ ((yl >>> 6) | (yh << 26));
    const low = (schedule[t - 31]! >>> 0) + (small0Low >>> 0) + (schedule[t - 13]! >>> 0) + (small1Low >>> 0);
    schedule[t] = schedule[t - 32]! + small0High + schedule[t - 14]! + small1High + carry(low);
    schedule[t + 1] = low;
  }
}

/*
 * Computes an MD5 digest with 32-bit integer arithmetic. `md5` pads the message to blocks of 64
 * bytes, puts its length in bits into the last eight and feeds the blocks in order to `compress`,
 * which updates the four state words in place. Words are little-endian in the message, the length
 * field and the digest alike.
 */
import { bitLength, padMessage } from "./padding";

/**
 * Sines stay below 1, so the products fit 32 bits; the first is 0xd76aa478.
 */
const SINES = Uint32Array.from({ length: 64 }, (_, step) => Math.floor(Math.abs(Math.sin(step + 1)) * 2 ** 32));

/** Left rotations of the four rounds; each round goes through its four in turn. */
const ROTATIONS = [7, 12, 17, 22, 5, 9, 14, 20, 4, 11, 16, 23, 6, 10, 15, 21];

/** MD5 (RFC 1321). */
export function md5(data: Uint8Array): Uint8Array {
  const message = padMessage(data, 64, 8);
  const view = new DataView(message.buffer);
  const { high, low } = bitLength(data.length);
  view.setUint32(message.length - 8, low, true);
  view.setUint32(message.length - 4, high, true);

  const state = Int32Array.of(0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476);
  const words = new Int32Array(16);
  for (let offset = 0; offset < message.length; offset += 64) {
    for (let i = 0; i < 16; i++) words[i] = view.getInt32(offset + 4 * i, true);
    compress(state, words);
  }

  const digest = new DataView(new ArrayBuffer(16));
  state.forEach((word, i) => {
    digest.setInt32(4 * i, word, true);
  });
  return new Uint8Array(digest.buffer);
}

function compress(state: Int32Array, words: Int32Array): void {
  let [a, b, c, d] = state as unknown as [number, number, number, number];
  for (let step = 0; step < 64; step++) {
    const round = step >> 4;
    let mixed: number;
    let word: number;
    if (round === 0) {
      mixed = (b & c) | (~b & d);
      word = step;
    } else if (round === 1) {
      mixed = (d & b) | (~d & c);
      word = 5 * step + 1;
    } else if (round === 2) {
      mixed = b ^ c ^ d;
      word = 3 * step + 5;
    } else {
      mixed = c ^ (b | ~d);
      word = 7 * step;
    }
    // `word` may pass 15 and wraps around: step 17 gives 5 * 17 + 1 = 86, and 86 & 15 = 6.
    const sum = (a + mixed + SINES[step]! + words[word & 15]!) | 0;
    const turn = ROTATIONS[4 * round + (step & 3)]!;
    a = d;
    d = c;
    c = b;
    b = (b + ((sum << turn) | (sum >>> (32 - turn)))) | 0;
  }
  // Storing into the Int32Array wraps the sums to 32 bits.
  state[0]! += a;
  state[1]! += b;
  state[2]! += c;
  state[3]! += d;
}

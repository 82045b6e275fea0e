/*
 * Holds real encrypted values with known passwords, against which decryption can be tested. Each
 * sample pairs the encryption parameters of one file with one encrypted string whose plain text is
 * known. A test can thus go the whole way from password to file key to readable title without a
 * PDF at hand. The samples run from RC4 with 40 bits to AES-256 of revision 6. Byte values are
 * written as hex and decoded once, when the module loads.
 */
import type { EncryptionParameters } from "../../objects/reader/encryptionParameters";

/**
 * Expects an even number of hex digits without blanks: a digit left over at the end is dropped
 * silently, and a pair that isn't hex becomes 0, because a Uint8Array stores NaN as 0.
 */
function fromHex(text: string): Uint8Array {
  // The match cuts the text into pairs, so "7e6a" gives 126 and 106. An empty text matches nothing
  // and yields null, which the fallback turns into an empty array.
  return Uint8Array.from(text.match(/../g) ?? [], (pair) => Number.parseInt(pair, 16));
}

/**
 * Joins its parts before decoding, so that a long value can stand on two lines. The 48 bytes of
 * `o` in the AES-256 samples are written as 64 and 32 digits.
 */
const bytesOf = (...words: string[]) => fromHex(words.join(""));

/**
 * Spread first in each sample, so that whatever a sample sets after it wins: the 40-bit one has
 * its own `p`, the AES-128 one turns `encryptMetadata` off, and the AES-256 ones fill `oe` and
 * `ue`. Moving the spread to the end would undo these.
 */
const COMMON = { filter: "Standard", oe: null, ue: null, encryptMetadata: true, p: -1324 };

/**
 * The length of `title` shows the cipher. "Site plan" has 9 bytes and keeps them under RC4, while
 * AES gives 32: 16 for the initialization vector and 16 for the one padded block.
 */
export interface ProtectedSample {
  readonly name: string;
  /**
   * These belong to the same file as `title` and can't be exchanged between samples, since the key
   * of the title is derived from them.
   */
  readonly parameters: EncryptionParameters;
  /** The string "Site plan" as object 2 holds it. */
  readonly title: Uint8Array;
}

/** From files that qpdf 11 protected with the open password "user" and the permissions password "owner". */
export const PROTECTED_SAMPLES: readonly ProtectedSample[] = [
  {
    name: "40-bit RC4",
    title: bytesOf("7e6a8535b897ad0558"),
    parameters: {
      ...COMMON,
      v: 1,
      r: 2,
      length: 40,
      p: -8,
      stmMethod: null,
      strMethod: null,
      cfLength: null,
      id: bytesOf("fbeeeace9789a6ce95946f5c48a44535"),
      o: bytesOf("94e8094419662a774442fb072e3d9f19e9d130ec09a4d0061e78fe920f7ab62f"),
      u: bytesOf("36d1cbd3a3c9c54123eb4f56ea1f1c01cdf839d262ce77595db216e8a5a734f6"),
    },
  },
  {
    name: "128-bit RC4",
    title: bytesOf("5706c1ab811b164c0d"),
    parameters: {
      ...COMMON,
      v: 2,
      r: 3,
      length: 128,
      stmMethod: null,
      strMethod: null,
      cfLength: null,
      id: bytesOf("f6dcca36e3bc51ec6b965fb84ff45392"),
      o: bytesOf("0ba3835f88f90388e74e54584125ce142be0de24c6b0d37746e075b891756671"),
      u: bytesOf("1bd0664ff0f7fa7c02cb146242c6f47a0122456a91bae5134273a6db134c87c4"),
    },
  },
  {
    name: "128-bit RC4 by crypt filter",
    title: bytesOf("20f2477767f7c4b61b"),
    parameters: {
      ...COMMON,
      v: 4,
      r: 4,
      length: 128,
      stmMethod: "rc4",
      strMethod: "rc4",
      cfLength: 16,
      id: bytesOf("2d35e934ba8736fdac7b206fa92fc74b"),
      o: bytesOf("0ba3835f88f90388e74e54584125ce142be0de24c6b0d37746e075b891756671"),
      u: bytesOf("2441d97b7a7600d89ed337a3bb1522c90122456a91bae5134273a6db134c87c4"),
    },
  },
  {
    name: "AES-128, metadata in the clear",
    title: bytesOf("2d2d1860b6e1361b844417bddf880a9f6d57f34bdff518af9e74cdf2f55acd3b"),
    parameters: {
      ...COMMON,
      v: 4,
      r: 4,
      length: 128,
      encryptMetadata: false,
      stmMethod: "aes128",
      strMethod: "aes128",
      cfLength: 16,
      id: bytesOf("25120f363d4d8b15e495765435c6360c"),
      o: bytesOf("0ba3835f88f90388e74e54584125ce142be0de24c6b0d37746e075b891756671"),
      u: bytesOf("49c138e878d6dc2e3a0460f320c7ec4a0122456a91bae5134273a6db134c87c4"),
    },
  },
  {
    name: "AES-256, revision 5",
    title: bytesOf("b8240619d02265397458cd4e1855e715435599c334879bf8aaf3bbb41605470e"),
    parameters: {
      ...COMMON,
      v: 5,
      r: 5,
      length: 256,
      stmMethod: "aes256",
      strMethod: "aes256",
      cfLength: 32,
      id: bytesOf("621ccbae7398e8f471c85e329400b0b2"),
      o: bytesOf(
        "2e8db25116d6aa9ea2ef888dcb720e10b87a67f289eafb9243d979f7e70c6a69",
        "ecc76ce8d34f9db5865a3bee509e260f",
      ),
      u: bytesOf(
        "486e6461d59e4bd9e0060731eac12f8cf5ce0338c5c98b2ffe6f36d8cf03380d",
        "b3ffe9f5c4e0a9a476a06e97ede8bff3",
      ),
      oe: bytesOf("5a6e2c33b7f82e876fdc4934f2f8535d2d6c3434eb7534a8d8435618f310fe29"),
      ue: bytesOf("edb773d2e26d2ad383313fe1216fcb192fd8809cc833cc662857cc216629963d"),
      perms: bytesOf("230c78e1d9894f573ef461ea9c6d667e"),
    },
  },
  {
    name: "AES-256, revision 6",
    title: bytesOf("af7092c4a304df9c9c954a499cb86cf8e43b5091a6d1d4e018e65cf24b749e45"),
    parameters: {
      ...COMMON,
      v: 5,
      r: 6,
      length: 256,
      stmMethod: "aes256",
      strMethod: "aes256",
      cfLength: 32,
      id: bytesOf("ab4aff96d8247a3206e260c97a753e20"),
      o: bytesOf(
        "0f002037596be443acbc192cfb95b1dc17e3995c614439793172015818b8abca",
        "5224217bd6940675e3f04788b51d3972",
      ),
      u: bytesOf(
        "62c1a38c6f7c9df5b9128ccbb1fef93d04ece56b95b453c815fb652be81e49ee",
        "318bcbdcfa8217e8e986904aa86d1c0c",
      ),
      oe: bytesOf("9b41db862142623e06f049347223291f06f5fb5d52f645aedc32cde0f66c2943"),
      ue: bytesOf("7d5cbafcf8c66e973eaabab7e1598db486a5807274d5a2ec410dbd75116d102f"),
      perms: bytesOf("26180fbfefb74f72a58198e0d7167b66"),
    },
  },
];

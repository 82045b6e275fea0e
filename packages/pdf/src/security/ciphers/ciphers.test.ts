/*
 * Holds the hashes and ciphers against outside references: Node's crypto module for the digests
 * and AES, fixed vectors for RC4. Inputs come from `sample`, which gives the same bytes on each
 * run, so a failure can be repeated. The AES cases also fix what happens to partial blocks, bad
 * key lengths and malformed padding.
 */
import { createCipheriv, createDecipheriv, createHash } from "node:crypto";
import { describe, expect, test } from "vitest";
import { aesCbcDecrypt, aesCbcEncrypt, aesDecryptBlock, aesEncryptBlock } from "./aes";
import { md5, sha256, sha384, sha512 } from "./hashes";
import { rc4 } from "./rc4";

/** Bytes that differ from place to place and from seed to seed. */
function sample(length: number, seed = 1): Uint8Array {
  // The factor 167 is odd, so 256 places in a row give 256 different bytes, and `i >> 8` shifts
  // the pattern after that. Seed 1 starts 59, 226, 137.
  return Uint8Array.from({ length }, (_, i) => (i * 167 + seed * 59 + (i >> 8)) & 255);
}

const hex = (bytes: Uint8Array) => Buffer.from(bytes).toString("hex");

test.each([
  ["md5", md5],
  ["sha256", sha256],
  ["sha384", sha384],
  ["sha512", sha512],
] as const)("%s agrees with the platform on both sides of every padding border", (name, digest) => {
  // With blocks of 64 bytes, 55 is the longest message that leaves room for the 0x80 and the
  // 8-byte length; 56 needs another block. For blocks of 128 bytes that border lies between 111
  // and 112.
  for (const length of [0, 1, 55, 56, 63, 64, 65, 111, 112, 119, 120, 127, 128, 129, 10_000]) {
    const data = sample(length, length);
    expect(hex(digest(data)), `${length} bytes`).toBe(createHash(name).update(data).digest("hex"));
  }
});

test.each([
  ["4b6579", "506c61696e74657874", "bbf316e8d940af0ad3"],
  ["57696b69", "7065646961", "1021bf0420"],
])("rc4 under %s", (key, plain, stored) => {
  expect(hex(rc4(Buffer.from(key, "hex"), Buffer.from(plain, "hex")))).toBe(stored);
});

describe("AES", () => {
  test.each([16, 24, 32])("chains blocks as the platform does with a key of %i bytes", (keyLength) => {
    const [key, vector, data] = [sample(keyLength, 3), sample(16, 4), sample(4096, 5)];
    // With automatic padding, Node would add a 257th block that `aesCbcEncrypt` doesn't write.
    const cipher = createCipheriv(`aes-${8 * keyLength}-cbc`, key, vector).setAutoPadding(false);
    const expected = Buffer.concat([cipher.update(data), cipher.final()]);
    expect(hex(aesCbcEncrypt(key, vector, data))).toBe(expected.toString("hex"));
    expect(aesCbcDecrypt(key, vector, expected, false)).toEqual(data);
  });

  test("works on a single block", () => {
    const [key, plain] = [sample(32, 6), sample(16, 7)];
    const stored = aesEncryptBlock(key, plain);
    const decipher = createDecipheriv("aes-256-ecb", key, null).setAutoPadding(false);
    // Without automatic padding the block comes out of `update` at once instead of being held back
    // for `final`.
    expect(new Uint8Array(decipher.update(stored))).toEqual(plain);
    expect(aesDecryptBlock(key, stored)).toEqual(plain);
  });

  test("takes whole blocks only", () => {
    const [key, vector] = [sample(16), sample(16)];
    expect([15, 16, 20].map((length) => aesCbcEncrypt(key, vector, sample(length)).length)).toEqual([0, 16, 16]);
    // A key of 10 bytes fits no AES variant and must be refused, not stretched or cut.
    expect(() => aesCbcEncrypt(sample(10), vector, sample(16))).toThrow("length");
  });

  test.each([
    ["a block of nothing but padding", new Uint8Array(16).fill(16), 0],
    ["three bytes", Uint8Array.of(...sample(13), 3, 3, 3), 13],
    ["a count of 0", new Uint8Array(16), 16],
    ["a count of 17", new Uint8Array(16).fill(17), 16],
    ["bytes that disagree", Uint8Array.of(...sample(13), 3, 2, 3), 16],
    ["no data", new Uint8Array(0), 0],
  ])("removes padding when it is well formed: %s", (_, plain, left) => {
    const [key, vector] = [sample(16), sample(16)];
    // Encryption adds no padding, so decryption meets exactly the ending given in the table.
    const stored = aesCbcEncrypt(key, vector, plain);
    expect(aesCbcDecrypt(key, vector, stored, true)).toEqual(plain.slice(0, left));
  });
});

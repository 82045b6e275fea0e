/*
 * Checks the older ciphers, the reading of their parameters and the RSA decryption that envelopes
 * need, mostly against published examples. Bad lengths and bad padding must give null, whereas a
 * badly padded RSA block must give random bytes of the expected length. To produce such blocks the
 * tests do their own unpadded RSA encryption.
 */
import { hexToBytes } from "@noble/hashes/utils.js";
import { hexText } from "@quorvel/core/hexText";
import { secureRandom } from "@quorvel/pdf/security/standard-handler/randomSource";
import { expect, test } from "vitest";
import { parseDer } from "../asn1/derReader";
import { encode, w } from "../asn1/derWriter";
import { unpadBlock } from "../ciphers/cbc";
import { desBlock, desCbcDecrypt, subkeys } from "../ciphers/des";
import { rc2CbcDecrypt, rc2Params } from "../ciphers/rc2";
import { authorityFile } from "../test-files/authority";
import { PUBSEC_OID } from "./envelopeLimits";
import { oaepHash, rsaPkcs1Decrypt, rsaPrivateKey } from "./rsa";

/**
 * With a zero vector, CBC over a single block equals the bare block cipher, so published block
 * examples can run through the CBC functions.
 */
const zeros = new Uint8Array(8);

test("DES and triple DES decrypt the published examples", () => {
  const key = "133457799bbcdff1";
  expect(hexText(desCbcDecrypt(hexToBytes(key), zeros, hexToBytes("85e813540f0ab405"))!)).toBe("0123456789abcdef");
  // The same pair in the other direction: false selects encryption.
  expect(hexText(desBlock(hexToBytes("0123456789abcdef"), subkeys(hexToBytes(key)), false))).toBe("85e813540f0ab405");
  const three = hexToBytes("0123456789abcdef23456789abcdef01456789abcdef0123");
  const data = hexToBytes("a826fd8ce53b855fcce21c8112256fe668d5c05dd9b6b900");
  // Under a zero vector the first block decrypts alike with or without chaining, so only that one
  // is compared.
  const plain = data.subarray(0, 8);
  expect(new TextDecoder().decode(desCbcDecrypt(three, zeros, plain)!)).toBe("The qufc");
});

/** The examples of RFC 2268, section 5. */
test.each([
  ["0000000000000000", 63, "0000000000000000", "ebb773f993278eff"],
  ["ffffffffffffffff", 64, "ffffffffffffffff", "278b27e42e2f0d49"],
  ["3000000000000000", 64, "1000000000000001", "30649edf9be7d2c2"],
  ["88", 64, "0000000000000000", "61a8a244adacccf0"],
  ["88bca90e90875a", 64, "0000000000000000", "6ccf4308974c267f"],
  ["88bca90e90875a7f0f79c384627bafb2", 64, "0000000000000000", "1a807d272bbe5db1"],
  ["88bca90e90875a7f0f79c384627bafb2", 128, "0000000000000000", "2269552ab0f85ca6"],
])("RC2 with the key %s and %i bits", (key, bits, plain, cipher) => {
  // Key length and effective bits are separate inputs: the last two rows share a 16-byte key, yet
  // 64 and 128 bits give different results.
  expect(hexText(rc2CbcDecrypt(hexToBytes(key), bits, zeros, hexToBytes(cipher))!)).toBe(plain);
});

test("lengths that don't fit give nothing", () => {
  const eight = new Uint8Array(8);
  // Lengths of key, vector and data, with one misfit in each row: a 16-byte DES key, a 7-byte
  // vector, no data, a broken block, and 1032 bytes, which are whole blocks but too many.
  for (const [key, vector, data] of [
    [16, 8, 8],
    [8, 7, 8],
    [8, 8, 0],
    [8, 8, 12],
    [8, 8, 1032],
  ] as const) {
    const [vectorBytes, dataBytes] = [new Uint8Array(vector), new Uint8Array(data)];
    expect(desCbcDecrypt(new Uint8Array(key), vectorBytes, dataBytes)).toBeNull();
    // This call uses an 8-byte key, with which the first row's other lengths would fit, so that
    // row is left out.
    if (key === 8) expect(rc2CbcDecrypt(eight, 64, vectorBytes, dataBytes)).toBeNull();
  }
  expect(rc2CbcDecrypt(eight, 1025, eight, eight)).toBeNull();
  // The last byte, 2, says how many bytes to drop, and both dropped bytes must hold it. The wrong
  // ones have unequal padding, a count of 0, a count of 9 in blocks of 8, a partial block and no
  // data.
  expect(unpadBlock(hexToBytes("0102030405060202"), 8)).toEqual(hexToBytes("010203040506"));
  for (const wrong of ["0102030405060302", "0102030405060700", "0102030405060709", "0101", ""]) {
    expect(unpadBlock(hexToBytes(wrong), 8)).toBeNull();
  }
});

// Small numbers are codes for a bit length, while from 256 on the number is the length itself:
// 012c is 300. 0401 would be 1025, one above the most that RC2 takes.
test.each([
  ["00a0", 40],
  ["a0", 40],
  ["78", 64],
  ["3a", 128],
  ["012c", 300],
  ["bd", undefined],
  ["0401", undefined],
  ["000001", undefined],
])("the RC2 version %s stands for %s bits", (version, bits) => {
  // Writing the integer's raw bytes allows a0 without the leading zero that DER asks for in a
  // positive number. Both spellings must read as 40 bits.
  const params = w.seq(encode(0, false, 2, hexToBytes(version)), w.octets(zeros));
  expect(rc2Params(parseDer(params))?.effectiveBits).toBe(bits);
});

test("an RC2 vector alone stands for 32 bits", () => {
  expect(rc2Params(parseDer(w.octets(zeros)))).toEqual({ effectiveBits: 32, vector: zeros });
  expect(rc2Params(null)).toBeNull();
});

test("RSA keys decrypt a key, or give random bytes and never an error", () => {
  const key = rsaPrivateKey(authorityFile("rsa.key"))!;
  expect(rsaPrivateKey(authorityFile("p256.key"))).toBeNull();
  // Raises the message to the public exponent by repeated squaring and adds no padding, so a test
  // can encrypt malformed blocks. The result is filled up to the full length of the modulus.
  const encrypt = (message: string) => {
    let result = 1n;
    let square = BigInt(`0x${message}`);
    for (let rest = key.e; rest > 0n; rest >>= 1n) {
      if (rest & 1n) result = (result * square) % key.n;
      square = (square * square) % key.n;
    }
    return hexToBytes(result.toString(16).padStart(2 * key.k, "0"));
  };
  const secret = "00112233445566778899aabbccddeeff";
  const padded = (padding: string, message: string) => `0002${padding}00${message}`;
  // Fills the block exactly: 4 digits for 0002, 2 for the separator and the message leave 2k - 6 -
  // length digits of padding, none of them zero.
  const fill = (message: string) => padded("7".repeat(2 * key.k - 6 - message.length), message);
  const decrypt = (ciphertext: Uint8Array) => hexText(rsaPkcs1Decrypt(key, ciphertext, 16, secureRandom));
  expect(decrypt(encrypt(fill(secret)))).toBe(secret);
  // Only seven padding bytes, one below the minimum of PKCS #1, although the block ends in a zero
  // byte and the secret as a good one would. The sizes add up to k: 2 + 7 + 1 + (k - 26) + 16.
  const short = padded("77".repeat(7), "00".repeat(key.k - 26) + secret);
  // In turn a message one byte too long, block type 1 instead of 2, and too little padding. The
  // answer has the length of a real key in each case, so the failure doesn't show here.
  for (const wrong of [fill(`55${secret}`), `0001${fill(secret).slice(4)}`, short]) {
    const answer = decrypt(encrypt(wrong));
    expect(answer).toHaveLength(32);
    expect(answer).not.toBe(secret);
  }
  expect(decrypt(encrypt(fill(secret)).subarray(1))).toHaveLength(32);
  // A random source that falls short is the exception and does raise an error, since there would
  // be no full substitute key to return.
  const answers = () => rsaPkcs1Decrypt(key, new Uint8Array(key.k), 16, () => new Uint8Array(3));
  expect(answers).toThrow("the random source gave too few bytes");
});

const algorithm = (oid: string, ...params: Uint8Array[]) => w.seq(w.oid(oid), ...params);
const SHA384 = "2.16.840.1.101.3.4.2.2";
/**
 * The mask function carries its own hash as a nested algorithm, so a file can name two different
 * ones.
 */
const masks = (oid: string) => w.explicit(1, algorithm(PUBSEC_OID.mgf1, algorithm(oid)));

// Absent parameters mean SHA-1 for both hashes. Hashes that differ, SHA-384 and an explicit label
// source are not taken.
test.each<[string, Uint8Array[], string | null]>([
  ["nothing", [], "SHA-1"],
  ["SHA-256 twice", [w.explicit(0, algorithm(PUBSEC_OID.sha256)), masks(PUBSEC_OID.sha256)], "SHA-256"],
  ["SHA-256 and SHA-1", [w.explicit(0, algorithm(PUBSEC_OID.sha256)), masks(PUBSEC_OID.sha1)], null],
  ["SHA-384", [w.explicit(0, algorithm(SHA384)), masks(SHA384)], null],
  ["a label", [w.explicit(2, algorithm(PUBSEC_OID.sha1))], null],
])("RSAES-OAEP with %s", (_, params, expected) => {
  expect(oaepHash({ oid: PUBSEC_OID.rsaesOaep, params: parseDer(w.seq(...params)) })).toBe(expected);
});

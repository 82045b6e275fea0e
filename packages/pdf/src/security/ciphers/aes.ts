import { cbc, ecb } from "@noble/ciphers/aes.js";

const BLOCK = 16;
const WHOLE_BLOCKS = { disablePadding: true };

/** Encrypts a single block of 16 bytes. */
export function aesEncryptBlock(key: Uint8Array, block: Uint8Array): Uint8Array {
  return ecb(key, WHOLE_BLOCKS).encrypt(block);
}

export function aesDecryptBlock(key: Uint8Array, block: Uint8Array): Uint8Array {
  return ecb(key, WHOLE_BLOCKS).decrypt(block);
}

/** CBC over the whole blocks of the data; a partial last block is dropped, so callers add their padding first. */
export function aesCbcEncrypt(key: Uint8Array, vector: Uint8Array, data: Uint8Array): Uint8Array {
  return cbc(key, vector, WHOLE_BLOCKS).encrypt(wholeBlocks(data));
}

/** CBC over the whole blocks of the data. Padding (PKCS#7) is removed on request, and only when it is well formed. */
export function aesCbcDecrypt(
  key: Uint8Array,
  vector: Uint8Array,
  data: Uint8Array,
  removePadding: boolean,
): Uint8Array {
  const stored = wholeBlocks(data);
  if (stored.length === 0) return new Uint8Array();
  const output = cbc(key, vector, WHOLE_BLOCKS).decrypt(stored);
  return removePadding ? output.slice(0, output.length - paddingLength(output)) : output;
}

function wholeBlocks(data: Uint8Array): Uint8Array {
  return data.subarray(0, data.length - (data.length % BLOCK));
}

/** The length of well-formed padding at the end, else 0. */
function paddingLength(bytes: Uint8Array): number {
  const count = bytes.at(-1) ?? 0;
  if (count < 1 || count > BLOCK || count > bytes.length) return 0;
  return bytes.subarray(-count).every((value) => value === count) ? count : 0;
}

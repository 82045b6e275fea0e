/** DES, triple DES and RC2 all work on blocks of 8 bytes. */
export const BLOCK_BYTES = 8;

/** Gives the decrypted block. */
export type DecryptBlock = (block: Uint8Array) => Uint8Array;

/** Whether a vector and data can be those of a cipher in CBC mode. */
export function fitsBlocks(vector: Uint8Array, data: Uint8Array): boolean {
  return vector.length === BLOCK_BYTES && data.length > 0 && data.length % BLOCK_BYTES === 0;
}

/** The padding stays on. */
export function cbcDecrypt(decryptBlock: DecryptBlock, vector: Uint8Array, data: Uint8Array): Uint8Array {
  const plain = new Uint8Array(data.length);
  let chain = vector;
  for (let at = 0; at < data.length; at += BLOCK_BYTES) {
    const block = data.subarray(at, at + BLOCK_BYTES);
    const decrypted = decryptBlock(block);
    for (let i = 0; i < BLOCK_BYTES; i++) plain[at + i] = decrypted[i]! ^ chain[i]!;
    chain = block;
  }
  return plain;
}

/** The data without its PKCS#7 padding; null when that isn't well formed. */
export function unpadBlock(data: Uint8Array, blockBytes: number): Uint8Array | null {
  const padding = data.at(-1) ?? 0;
  if (data.length % blockBytes !== 0 || padding < 1 || padding > blockBytes) return null;
  let difference = 0;
  for (const byte of data.subarray(-padding)) difference |= byte ^ padding;
  return difference === 0 ? data.slice(0, -padding) : null;
}

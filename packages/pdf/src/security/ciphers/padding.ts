/** The message followed by 0x80 and zeros up to whole blocks, with room for the length field at the end. */
export function padMessage(data: Uint8Array, blockSize: number, lengthFieldSize: number): Uint8Array {
  const blocks = Math.ceil((data.length + 1 + lengthFieldSize) / blockSize);
  const padded = new Uint8Array(blocks * blockSize);
  padded.set(data);
  padded[data.length] = 0x80;
  return padded;
}

/** A message length in bits as two 32-bit words. */
export function bitLength(byteLength: number): { high: number; low: number } {
  return { high: Math.floor(byteLength / 2 ** 29), low: (byteLength << 3) >>> 0 };
}

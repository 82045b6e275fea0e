import { hexToBytes } from "@noble/hashes/utils.js";
import { type DerNode, isUniversal, TAG } from "../asn1/derReader";
import { cbcDecrypt, type DecryptBlock, fitsBlocks } from "./cbc";

/** The table of RFC 2268, section 2. */
const PITABLE = hexToBytes(
  `d978f9c419ddb5ed28e9fd794aa0d89dc67e37832b76538e624c6488448bfba2179a59f587b34f1361456d8d09817d32
bd8f40eb86b77b0bf09521225c6b4e8254d66593ce60b21c7356c014a78cf1dc1275ca1f3bbee4d1423dd430a33cb626
6fbf0eda4669075727f21d9bbc944303f811c7f690ef3ee706c3d52fc8661ed708e8eade8052eef784aa72ac354d6a2a
961ad2715a1549744b9fd05e0418a4ecc2e0416e0f51cbcc2491af50a1f47039997c3a8523b8b47afc02365b25559731
2d5dfa98e38a92ae05df2910676cbac9d300e6cfe19ea82c6316013f58e289a90d38341bab33ffb0bb480c5fb9b1cd2e
c5f3db47e5a59c770aa62068fe7fc1ad`.replace(/\s/g, ""),
);

/** The table of section 6: the version that stands for each number of effective key bits. */
const VERSION_TABLE = hexToBytes(
  `bd56eaf2a2f1ac2ab093d19c1b33fdd03004b6dc7ddf324bf7cb459b31bb215a419fe1d94a4d9edaa0682cc3275f8036
3eeefb951afecea834a913f0a63fd80c7824af2352c16717f56690e7e807b86048e61e53f392a4728c08156e860084fa
f47f8a4219f6dbcd148d5012ba3c064eecb33511a1888e2b9499b77174d3e4bf3ade960ebc0aed77fc376b03798962c6
d7c0d27c6a8b22a35b055d0275d561e3188f5551ad1f0b5e85e5c25763ca3d6cb4c5cc70b291590d4720c84f58e001e2
1638c46f3b0f6546be7e2d7b82f940b51d73f8eb26c787972554b128aa989da5646d7ad4108144ef49d6ae2edd765c2f
a71cc909699a83cf2939b9e94cff43ab`.replace(/\s/g, ""),
);

/** The content of an envelope is far shorter. */
const RC2_MAX_BYTES = 1024;
const MAX_KEY_BYTES = 128;
const MAX_BITS = 1024;
/** How far the four words of a block are turned. */
const TURNS = [1, 2, 3, 5] as const;

/** The 64 key words. The key has 1 to 128 bytes, of which only the effective bits matter. */
export function expandKey(key: Uint8Array, effectiveBits: number): Uint16Array {
  const work = new Uint8Array(MAX_KEY_BYTES);
  work.set(key);
  for (let i = key.length; i < MAX_KEY_BYTES; i++) work[i] = PITABLE[(work[i - 1]! + work[i - key.length]!) & 255]!;
  const effectiveBytes = Math.ceil(effectiveBits / 8);
  const first = MAX_KEY_BYTES - effectiveBytes;
  work[first] = PITABLE[work[first]! & (255 >> (8 * effectiveBytes - effectiveBits))]!;
  for (let i = first - 1; i >= 0; i--) work[i] = PITABLE[work[i + 1]! ^ work[i + effectiveBytes]!]!;
  const words = Uint16Array.from({ length: 64 }, (_, i) => work[2 * i]! | (work[2 * i + 1]! << 8));
  work.fill(0);
  return words;
}

/** Decrypts a block where it stands. */
export function decryptBlock(words: Uint16Array, block: Uint8Array): void {
  const parts = Uint16Array.from({ length: 4 }, (_, i) => block[2 * i]! | (block[2 * i + 1]! << 8));
  const part = (index: number) => parts[index & 3]!;
  let next = 63;
  const unmix = (rounds: number) => {
    for (let step = 4 * rounds; step > 0; step--, next--) {
      const i = next & 3;
      const turned = (part(i) >> TURNS[i]!) | (part(i) << (16 - TURNS[i]!));
      parts[i] = turned - words[next]! - (part(i - 1) & part(i - 2)) - (~part(i - 1) & part(i - 3));
    }
  };
  const unmash = () => {
    for (let i = 3; i >= 0; i--) parts[i] = part(i) - words[part(i - 1) & 63]!;
  };
  unmix(5);
  unmash();
  unmix(6);
  unmash();
  unmix(5);
  for (let i = 0; i < 4; i++) {
    block[2 * i] = parts[i]!;
    block[2 * i + 1] = parts[i]! >> 8;
  }
}

export function rc2Decryptor(words: Uint16Array): DecryptBlock {
  return (block) => {
    const copy = block.slice();
    decryptBlock(words, copy);
    return copy;
  };
}

/** Decrypts the content of an envelope, its padding still on. Null for lengths that don't fit. */
export function rc2CbcDecrypt(
  key: Uint8Array,
  effectiveBits: number,
  vector: Uint8Array,
  data: Uint8Array,
): Uint8Array | null {
  const isKey = key.length >= 1 && key.length <= MAX_KEY_BYTES;
  const areBits = Number.isInteger(effectiveBits) && effectiveBits >= 1 && effectiveBits <= MAX_BITS;
  if (!isKey || !areBits || !fitsBlocks(vector, data) || data.length > RC2_MAX_BYTES) return null;
  const words = expandKey(key, effectiveBits);
  const plain = cbcDecrypt(rc2Decryptor(words), vector, data);
  words.fill(0);
  return plain;
}

/** The effective key bits that a version number stands for; null for none. */
function rc2EffectiveBits(version: number): number | null {
  if (!Number.isInteger(version) || version < 0 || version > MAX_BITS) return null;
  return version >= 256 ? version : VERSION_TABLE.indexOf(version) || null;
}

export interface Rc2Parameters {
  readonly effectiveBits: number;
  readonly vector: Uint8Array;
}

/** What stands for the bits where there is a vector alone. */
const DEFAULT_BITS = 32;

/** Reads the parameters of the cipher's algorithm identifier. */
export function rc2Params(params: DerNode | null | undefined): Rc2Parameters | null {
  if (isUniversal(params, TAG.OCTET_STRING)) return { effectiveBits: DEFAULT_BITS, vector: params.content };
  if (!isUniversal(params, TAG.SEQUENCE)) return null;
  const [version, vector] = params.children;
  if (!isUniversal(version, TAG.INTEGER) || !isUniversal(vector, TAG.OCTET_STRING)) return null;
  const { content } = version;
  if (content.length < 1 || content.length > 2) return null;
  // Some programs write versions from 128 on without the zero that keeps them positive.
  const effectiveBits = rc2EffectiveBits(content.reduce((value, byte) => value * 256 + byte, 0));
  return effectiveBits === null ? null : { effectiveBits, vector: vector.content };
}

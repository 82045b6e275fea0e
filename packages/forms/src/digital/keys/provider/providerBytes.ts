import { hexToBytes } from "@noble/hashes/utils.js";
import { firstBytesEqual } from "@quorvel/core/bytes";
import { hexText } from "@quorvel/core/hexText";

/** Lower case. */
export const hex: (bytes: Uint8Array) => string = hexText;

/** Throws for anything but pairs of hexadecimal digits. */
export const fromHex: (text: string) => Uint8Array = hexToBytes;

/** Throws for anything but Base64; white space is passed over. */
export function base64ToBytes(text: string): Uint8Array {
  const characters = atob(text);
  const bytes = new Uint8Array(characters.length);
  for (let i = 0; i < bytes.length; i++) bytes[i] = characters.charCodeAt(i);
  return bytes;
}

const SLICE = 0x8000;

export function bytesToBase64(bytes: Uint8Array): string {
  let characters = "";
  for (let start = 0; start < bytes.length; start += SLICE) {
    characters += String.fromCharCode(...bytes.subarray(start, start + SLICE));
  }
  return btoa(characters);
}

/** Takes the same time wherever the first difference is, so that a stranger who measures it learns nothing. */
export function equalBytes(a: Uint8Array, b: Uint8Array): boolean {
  return a.length === b.length && firstBytesEqual(a, b, a.length);
}

/** A copy in a buffer of its own, the form in which the cryptographic provider takes its inputs. */
export function own(bytes: Uint8Array): Uint8Array<ArrayBuffer> {
  return new Uint8Array(bytes);
}

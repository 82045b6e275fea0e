import { hexToBytes } from "@noble/hashes/utils.js";
import { hexText } from "@quorvel/core/hexText";

/** Lower case. */
export const hex: (bytes: Uint8Array) => string = hexText;

/** Throws for anything but pairs of hexadecimal digits. */
export const fromHex: (text: string) => Uint8Array = hexToBytes;

/** A copy in a buffer of its own, the form in which the cryptographic provider takes its inputs. */
export function own(bytes: Uint8Array): Uint8Array<ArrayBuffer> {
  return new Uint8Array(bytes);
}

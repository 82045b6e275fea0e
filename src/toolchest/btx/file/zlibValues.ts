import { hexText } from "@quorvel/core/hexText";
import { messageOf } from "@quorvel/core/messageOf";
import { inflate } from "@quorvel/pdf/objects/stream-decoding/inflate";
import { latin1Bytes, utf8OrLatin1 } from "@quorvel/pdf/objects/syntax/text";
import { BtxError } from "./btxToolSet";
import { deflateFixed, zlibStored } from "./zlibWriter";

/**
 * The values inside a .btx file that aren't plain text: zlib data, written as hexadecimal digits.
 */

const MAX_COMPRESSED = 16_777_216;

export function writeZlibValue(bytes: Uint8Array): string {
  if (bytes.length === 0) return "";
  const stored = zlibStored(bytes);
  if (bytes.length > MAX_COMPRESSED) return hexText(stored);
  const compressed = deflateFixed(bytes);
  return hexText(compressed.length < stored.length ? compressed : stored);
}

/** Throws `BtxError` for anything but whole zlib data of at most `limit` bytes. */
export function readZlibValue(text: string, limit: number): Uint8Array {
  const data = fromDigits(text);
  if (data.length === 0) return data;
  if (data.length < 2 || (data[0] & 15) !== 8 || (data[0] * 256 + data[1]) % 31 !== 0) {
    throw new BtxError("value is not zlib data");
  }
  try {
    return inflate(data, limit);
  } catch (error) {
    throw new BtxError(`value does not inflate: ${messageOf(error)}`);
  }
}

function fromDigits(text: string): Uint8Array {
  const bytes = new Uint8Array(text.length >> 1);
  let digits = 0;
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at);
    if (code <= 32 || code === 0xa0 || code === 0xfeff) continue;
    const digit = digitOf(code);
    if (digit < 0) throw new BtxError("hex value has a character that is not a hex digit");
    if (digits % 2 === 0) bytes[digits >> 1] = digit << 4;
    else bytes[digits >> 1] |= digit;
    digits++;
  }
  if (digits % 2 === 1) throw new BtxError("hex value has an odd number of digits");
  return bytes.subarray(0, digits >> 1);
}

function digitOf(code: number): number {
  if (code >= 48 && code <= 57) return code - 48;
  const letter = (code | 32) - 97;
  return letter >= 0 && letter < 6 ? letter + 10 : -1;
}

/** One byte for each character wherever that reads back as the same text, else UTF-8. */
export function bytesOfText(text: string): Uint8Array {
  const plain = latin1Bytes(text);
  return utf8OrLatin1(plain) === text ? plain : new TextEncoder().encode(text);
}

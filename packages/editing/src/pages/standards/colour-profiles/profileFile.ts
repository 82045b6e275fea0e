import { viewBytes } from "@quorvel/core/bytes";
/** The frame that all colour profiles have in common: a header and a table of named parts. */
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";

const TAG_COUNT = 128;
const FIRST_TAG = 132;
const TAG_LENGTH = 12;
const MAX_TAGS = 100;

export function textAt(bytes: Uint8Array, start: number, length: number): string {
  return latin1Text(bytes.subarray(start, start + length));
}

export interface ProfileTag {
  readonly offset: number;
  readonly size: number;
}

/** Where a part lies, as the table tells it: it may lead out of the file. */
export function findTag(bytes: Uint8Array, name: string): ProfileTag | null {
  if (bytes.length < FIRST_TAG) return null;
  const view = viewBytes(bytes);
  const count = Math.min(view.getUint32(TAG_COUNT), MAX_TAGS);
  for (let tag = 0, at = FIRST_TAG; tag < count && at + TAG_LENGTH <= bytes.length; tag++, at += TAG_LENGTH) {
    if (textAt(bytes, at, 4) === name) return { offset: view.getUint32(at + 4), size: view.getUint32(at + 8) };
  }
  return null;
}

export function isProfile(bytes: Uint8Array): boolean {
  return bytes.length >= FIRST_TAG && textAt(bytes, 36, 4) === "acsp";
}

/** "RGB ", "CMYK" and the like. */
export const profileSpace = (bytes: Uint8Array) => textAt(bytes, 16, 4);

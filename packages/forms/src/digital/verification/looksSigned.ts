import { holdsAt } from "@quorvel/pdf/objects/syntax/byteSearch";

const KEY = "/ByteRange";
const OPEN_SQUARE = 0x5b;
const SPACES = new Set([9, 10, 11, 12, 13, 32, 160]);

/** Whether the byte range of a signature seems to stand in a file. A quick look at its raw bytes that can be wrong. */
export function looksSigned(bytes: Uint8Array): boolean {
  // "R" is far rarer in a drawing than the slash that the key starts with.
  const mark = KEY.indexOf("R");
  for (let at = bytes.indexOf(0x52); at >= 0; at = bytes.indexOf(0x52, at + 1)) {
    if (at < mark || !holdsAt(bytes, KEY, at - mark)) continue;
    let next = at - mark + KEY.length;
    while (SPACES.has(bytes[next]!)) next++;
    if (bytes[next] === OPEN_SQUARE) return true;
    at = next - 1;
  }
  return false;
}

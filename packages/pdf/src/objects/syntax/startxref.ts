import { indexOf, lastIndexOf } from "./byteSearch";
import { latin1Text } from "./text";

const KEYWORD = "startxref";
const STARTXREF_WINDOW = 1024;

/** The offset behind the last "startxref" of a file's tail, looked for in its last `window` bytes. */
export function tailStartxref(tail: Uint8Array, window = STARTXREF_WINDOW): number | null {
  const keyword = lastIndexOf(tail, KEYWORD, window);
  const digits = keyword < 0 ? null : /^startxref\s+(\d{1,15})(?!\d)/.exec(latin1Text(tail.subarray(keyword)));
  return digits ? Number(digits[1]) : null;
}

const PLACE = /^\s+0*[1-9]/;

/** Whether an update was put behind the file: what it replaced or deleted can still be read there. */
export function isUpdatedFile(bytes: Uint8Array): boolean {
  let ends = 0;
  for (let at = indexOf(bytes, KEYWORD); at >= 0 && ends < 2; at = indexOf(bytes, KEYWORD, at + 1)) {
    const start = at + KEYWORD.length;
    // Files made for the web have an end near their start, too, which tells no place.
    if (PLACE.test(latin1Text(bytes.subarray(start, start + 16)))) ends++;
  }
  return ends > 1;
}

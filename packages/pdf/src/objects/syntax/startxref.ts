import { lastIndexOf } from "./byteSearch";
import { latin1Text } from "./text";

const STARTXREF_WINDOW = 1024;

/** The offset behind the last "startxref" of a file's tail, looked for in its last `window` bytes. */
export function tailStartxref(tail: Uint8Array, window = STARTXREF_WINDOW): number | null {
  const keyword = lastIndexOf(tail, "startxref", window);
  const digits = keyword < 0 ? null : /^startxref\s+(\d{1,15})(?!\d)/.exec(latin1Text(tail.subarray(keyword)));
  return digits ? Number(digits[1]) : null;
}

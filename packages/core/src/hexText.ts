const PAIRS = Array.from({ length: 256 }, (_, byte) => byte.toString(16).padStart(2, "0"));

/** Two hexadecimal digits, in lower case, for each byte. */
export function hexText(bytes: Iterable<number>): string {
  let text = "";
  for (const byte of bytes) text += PAIRS[byte];
  return text;
}

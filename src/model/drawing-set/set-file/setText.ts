const MAX_TEXT = 120;
// biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what it removes.
const UNWANTED = /[\u0000-\u001f\u007f<>]/g;

/** One line of plain text; anything but text gives "". */
export function cleanSetText(value: unknown, maxLength = MAX_TEXT): string {
  if (typeof value !== "string") return "";
  // A cut may end in a blank, and cleaning a cleaned text must not change it.
  return value.replace(UNWANTED, "").replace(/\s+/g, " ").trim().slice(0, maxLength).trimEnd();
}

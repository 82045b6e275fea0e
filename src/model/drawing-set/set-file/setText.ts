const MAX_TEXT = 120;
// biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what it removes.
const UNWANTED = /[\u0000-\u001f\u007f<>]/g;

/** One line of plain text; anything but text gives "". */
export function cleanSetText(value: unknown, maxLength = MAX_TEXT): string {
  if (typeof value !== "string") return "";
  // Bookmarks may have a line break between number and name. A line break is a blank, too, before control characters go.
  const line = value.replace(/\s/g, " ").replace(UNWANTED, "").replace(/ +/g, " ");
  // A cut may end in a blank, and cleaning a cleaned text must not change it.
  return line.trim().slice(0, maxLength).trimEnd();
}

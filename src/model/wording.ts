/** Wording that commands and views share. */

const KB = 1024;
const MB = KB * KB;
/** From here on kilobytes need no decimal. */
const WHOLE_KB_FROM = 10 * KB;

export function formatFileSize(bytes: number | null): string {
  if (bytes === null) return "";
  if (bytes < KB) return `${bytes} B`;
  if (bytes < MB) return `${(bytes / KB).toFixed(bytes < WHOLE_KB_FROM ? 1 : 0)} KB`;
  return `${(bytes / MB).toFixed(1)} MB`;
}

/** "1 page", "3 pages". */
export function countText(count: number, word: string): string {
  return `${count} ${word}${count === 1 ? "" : "s"}`;
}

/** The ending of a file's name as a tag: "PDF", or "FILE" where it has none to speak of. */
export function fileTypeTag(name: string): string {
  const dot = name.lastIndexOf(".");
  const ending = name.slice(dot + 1);
  return dot > 0 && ending.length <= 5 ? ending.toUpperCase() : "FILE";
}

/** A file's name, cut off where it is long, without characters that can't be seen or change how the text beside them runs. */
export function shownFileName(name: string, longest = 60): string {
  const clean = [...name.normalize("NFC").replace(/[\p{Cc}\p{Cf}]/gu, "")];
  return clean.length > longest ? `${clean.slice(0, longest - 3).join("")}...` : clean.join("");
}

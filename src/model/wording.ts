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

/** "2027-01-31", as the day is in Greenwich: certificates count theirs so. */
export function dayText(time: number): string {
  return new Date(time).toISOString().slice(0, 10);
}

/** "1 page", "3 pages". */
export function countText(count: number, word: string): string {
  return `${count} ${word}${count === 1 ? "" : "s"}`;
}

/** "A, B and C". */
export function namesText(names: readonly string[]): string {
  return new Intl.ListFormat("en-GB").format(names);
}

/** The ending of a file's name as a tag: "PDF", or "FILE" where it has none to speak of. */
export function fileTypeTag(name: string): string {
  const dot = name.lastIndexOf(".");
  const ending = name.slice(dot + 1);
  return dot > 0 && ending.length <= 5 ? ending.toUpperCase() : "FILE";
}

/** As sentences show a name: cut off where it is long, without what can't be seen or changes how the text beside it runs. */
export function shortenName(name: string, longest = 60): string {
  const characters = [...name.normalize("NFC").replace(UNSEEN, "")];
  if (characters.length <= longest) return characters.join("");
  const start = characters.slice(0, longest - 1).join("");
  return `${start.trimEnd()}…`;
}

/** Without the two joiners: letters and emojis look different without them. */
const UNSEEN = /(?![\u200c\u200d])[\p{Cc}\p{Cf}]/gu;

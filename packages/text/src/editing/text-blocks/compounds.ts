/** Tells whether a hyphen at the end of a line belongs to the word, or only parts it there. */

const FIRST_PARTS = new Set(
  (
    "air all back built co cold cross double down dry east fire four fully gas half hand hard heat heavy high hot in " +
    "left light load long low mid multi non north off on one out over part pre post pressure quick ready right roof " +
    "rust self semi short side single site slip smoke south split steel sub tamper three top two under up wall " +
    "water weather well west wind wood"
  ).split(" "),
);
const LAST_PARTS = /^(?:based|bearing|by|in|off|on|out|proof|rated|resistant|resisting|tight|to|up|wide)\b/;

/** Whether a line ends in the middle of a word that has no hyphen of its own. */
export function partsWord(line: string, next: string): boolean {
  const first = /(\S*)-$/.exec(line)?.[1];
  // Numbers, names and signs such as "A-101" have one, and so have words with a hyphen elsewhere.
  if (!first || !/^\p{Ll}+$/u.test(first.slice(1)) || !/^\p{Ll}/u.test(next)) return false;
  return !FIRST_PARTS.has(first.toLowerCase()) && !LAST_PARTS.test(next);
}

/** The text of a paragraph, with its words whole. */
export function joinedLines(lines: readonly string[]): string {
  return lines.reduce((text, line) => {
    if (text === "" || !text.endsWith("-")) return text === "" ? line : `${text} ${line}`;
    return (partsWord(text, line) ? text.slice(0, -1) : text) + line;
  }, "");
}

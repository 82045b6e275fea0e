import { baseOfJoinedCode, joinedCodeOf, STACKED_MARK_CODES } from "../../arabic/shaping";

/** Arabic ligatures whose compatibility form is not what was typed. */
const PRESENTATION_TEXT_OVERRIDES: ReadonlyMap<string, string> = new Map([
  ["\uFDF2", "\u0627\u0644\u0644\u0651\u0670\u0647"],
]);

const STACKED_MARK_TEXT: ReadonlyMap<number, string> = new Map([
  [STACKED_MARK_CODES.kasra, "\u0650\u0651"],
  [STACKED_MARK_CODES.kasratan, "\u064D\u0651"],
]);

/**
 * The text that the character of a glyph stands for. That of a ligature of right-to-left letters comes last character
 * first, since readers turn the text of a line drawn in that direction around.
 */
export function unicodeTextOf(char: string): string {
  const code = char.codePointAt(0) ?? 0;
  const single = baseOfJoinedCode(code) ?? joinedCodeOf(code);
  if (single !== null) return String.fromCodePoint(single);
  return STACKED_MARK_TEXT.get(code) ?? presentationText(char) ?? char;
}

function presentationText(char: string): string | null {
  if (!/^[\uFB50-\uFDFF\uFE70-\uFEFC]$/.test(char)) return null;
  const text = PRESENTATION_TEXT_OVERRIDES.get(char) ?? char.normalize("NFKC");
  return /^[\u0600-\u06FF]+$/.test(text) ? [...text].reverse().join("") : null;
}

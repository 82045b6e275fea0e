import { plainFractions } from "@quorvel/measure/units/fractionGlyphs";

/** What steers breaking, joining and direction: soft hyphens, joiners, direction controls and the like. */
const UNDRAWN = /[\p{Default_Ignorable_Code_Point}\p{Noncharacter_Code_Point}]/gu;
/** Persian spelling parts letters with it inside words. */
const NON_JOINER = "\u200c";
const KOREAN_PARTS = /^[\u1100-\u11ff\ua960-\ua97f\ud7b0-\ud7ff]/;
/** No script puts more than 30 marks on a letter; more of them would make the text slow to draw and save. */
const DRAWN_LETTERS = /[\u1100-\u11ff\ua960-\ua97f\ud7b0-\ud7ff]+|\P{M}\p{M}{0,30}|\p{M}{1,30}/gu;
/** What Arabic fonts draw as one, the name of God and a lam with the alef after it, or any other letter. */
const TYPED_LETTERS =
  /\u0627\u0644\u0644\u0651\u0670[\u0647\u06c1]\p{M}*\u200c?|\u0644\p{M}*[\u0622\u0623\u0625\u0627]\p{M}*|\P{M}\p{M}{0,30}\u200c?|\p{M}{1,30}/gu;

/** What WinAnsiEncoding has at the codes 0x80 to 0x9F; a blank where it has nothing. */
const WIN_ANSI = "€ ‚ƒ„…†‡ˆ‰Š‹Œ Ž  ‘’“”•–—˜™š›œ žŸ";
const STANDARD = new RegExp(`^[\\0-\\u00ff${WIN_ANSI}]*$`);

/** Whether the standard fonts have the characters. */
export function isStandard(text: string): boolean {
  return STANDARD.test(text);
}

/** The text in the characters that a standard font has. */
export function standardText(text: string): string {
  return plainFractions(text, true)
    .replace(/\p{Cc}/gu, " ")
    .replace(/[\u{100}-\u{10ffff}]/gu, (char) => (isStandard(char) ? char : "?"));
}

/** The code of a character that the standard fonts have, as a character of its own. */
export function standardCode(char: string): string {
  return char <= "\u00ff" ? char : String.fromCharCode(0x80 + WIN_ANSI.indexOf(char));
}

/** What a text is drawn with, each letter with the marks that belong to it; what needs no glyph is left out. */
export function drawnLetters(drawnText: string): string[] {
  return cutIntoLetters(drawnText.replace(UNDRAWN, ""), DRAWN_LETTERS);
}

/** As `drawnLetters`, for a text before its Arabic letters are joined: each is what was typed for one drawn letter. */
export function typedLettersOf(text: string): string[] {
  return cutIntoLetters(
    text.replace(UNDRAWN, (char) => (char === NON_JOINER ? char : "")),
    TYPED_LETTERS,
  );
}

/** Whether a letter is to be one glyph for several characters. */
export function isSharedGlyph(letter: string, typed: string): boolean {
  if (letter.length === 1 && typed.length === 1) return false;
  return [...letter].length > 1 || [...typed].length > 1;
}

function cutIntoLetters(text: string, letters: RegExp): string[] {
  if (isStandard(text)) return text.split("");
  return (text.match(letters) ?? []).flatMap((letter) => {
    if (letter.length === 1) return [letter];
    // Fonts draw a letter better that has a character of its own together with its marks.
    const composed = [...letter.normalize("NFC")];
    return composed.length === 1 || KOREAN_PARTS.test(letter) ? composed : [letter];
  });
}

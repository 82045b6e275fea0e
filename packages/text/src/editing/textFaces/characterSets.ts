/** Which script a text is in, for choosing a face. These sets are those of the faces; they differ from the bidi classes. */
const HEBREW = /[\u0590-\u05ff\ufb1d-\ufb4f]/;
const ARABIC = /[\u0600-\u06ff\u0750-\u077f\u08a0-\u08ff\ufb50-\ufdff\ufe70-\ufefc]/;
const ARABIC_MARKS =
  /[\u0610-\u061a\u064b-\u065f\u0670\u06d6-\u06dc\u06df-\u06e4\u06e7\u06e8\u06ea-\u06ed\u08d3-\u08e1\u08e3-\u08ff]/g;
const GREEK = /[\u0370-\u03ff\u1f00-\u1fff]/;
const CYRILLIC = /[\u0400-\u052f]/;
const ARROWS_AND_SHAPES = /[\u2190-\u21ff\u25a0-\u25ff]/;
const EAST_ASIAN =
  /[\u2e80-\u2fdf\u3040-\u30ff\u3100-\u31ff\u3400-\u4dbf\u4e00-\u9fff\uac00-\ud7af\uf900-\ufaff\uff66-\uff9f]/;
const LATIN_LETTER = /[A-Za-z\u00c0-\u024f\u1e00-\u1eff]/;
const BESIDE_RIGHT_TO_LEFT = /^[\u0020-\u024f\u2000-\u206f\u20a0-\u20bf]*$/;

export const hasHebrew = (text: string) => HEBREW.test(text);
export const hasArabicLetters = (text: string) => ARABIC.test(text);
export const hasHebrewOrArabic = (text: string) => hasHebrew(text) || hasArabicLetters(text);
/** What the face for Greek is there for. */
export const isForGreekFace = (text: string) => GREEK.test(text) || CYRILLIC.test(text) || ARROWS_AND_SHAPES.test(text);
export const hasEastAsian = (text: string) => EAST_ASIAN.test(text);
export const hasLatinLetters = (text: string) => LATIN_LETTER.test(text);

/** Whether a Latin face may draw it within Hebrew or Arabic text. */
export const isLatinBesideRightToLeft = (text: string) => BESIDE_RIGHT_TO_LEFT.test(text);

/** The marks that are drawn over or under an Arabic letter, without room of their own. */
export const arabicMarksOf = (text: string): readonly string[] => text.match(ARABIC_MARKS) ?? [];
export const hasArabicMarks = (text: string) => text.search(ARABIC_MARKS) >= 0;
export const withoutArabicMarks = (text: string) => text.replace(ARABIC_MARKS, "");

/** Line breaks as the blanks that they are to a face. */
export const onOneLine = (text: string) => text.replace(/\r\n|\r|\n/g, " ");
export const withoutBlanks = (text: string) => text.replace(/\s+/g, "");

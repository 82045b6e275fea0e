import { ARABIC_FORMS } from "../tables/letters.generated";
import { NAME_OF_GOD } from "../tables/marks";
import { isMark } from "./joining";
import { hbOrder } from "./markOrder";

const LAM_INITIAL = "\ufedf";
const NAME_OF_GOD_LIGATURE = "\ufdf2";

/**
 * Joins a letter with a madda or hamza that follows it into the one letter that Unicode has for both, as shapers do
 * before they look for joined forms.
 */
export function composeFirstMark(text: string): string {
  if (!/[\u0653-\u0655]/.test(text)) return text;
  const characters = [...text];
  let composed = "";
  for (let at = 0; at < characters.length; ) {
    const letter = characters[at];
    let end = at + 1;
    if (!isMarkCharacter(letter)) while (end < characters.length && isMarkCharacter(characters[end])) end++;
    composed += composeLetter(letter, characters.slice(at + 1, end));
    at = end;
  }
  return composed;
}

const isMarkCharacter = (character: string) => isMark(character.codePointAt(0) as number);

function composeLetter(letter: string, marks: readonly string[]): string {
  const { order, classes } = hbOrder(marks.map((mark) => mark.codePointAt(0) as number));
  let highestClass = -1;
  for (const [position, index] of order.entries()) {
    // A mark of the same class that stands nearer to the letter keeps this one from it.
    if (classes[position] <= highestClass) continue;
    highestClass = classes[position];
    const whole = (letter + marks[index]).normalize("NFC");
    if (isLetterWithForms(whole)) return whole + marks.toSpliced(index, 1).join("");
  }
  return letter + marks.join("");
}

function isLetterWithForms(text: string): boolean {
  const code = text.codePointAt(0) as number;
  return text.length === String.fromCodePoint(code).length && ARABIC_FORMS[code] !== undefined;
}

/** Puts the ligature of the name of God in place of its shaped letters; no other ligature is drawn but lam-alef. */
export function ligatures(text: string): string {
  if (!text.includes(LAM_INITIAL)) return text;
  const codes = Array.from(text, (character) => character.codePointAt(0) as number);
  let drawn = "";
  for (let at = 0; at < codes.length; ) {
    const found = NAME_OF_GOD.every((allowed, position) => allowed.includes(codes[at + position]));
    drawn += found ? NAME_OF_GOD_LIGATURE : String.fromCodePoint(codes[at]);
    at += found ? NAME_OF_GOD.length : 1;
  }
  return drawn;
}

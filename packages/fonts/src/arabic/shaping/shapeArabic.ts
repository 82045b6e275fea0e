import { ARABIC_FORMS, JOINED, LAM_ALEF } from "../tables/letters.generated";
import { composeFirstMark, ligatures } from "./composition";
import { hasArabic, joining, joinsBackward, joinsForward, LAM, ZWJ } from "./joining";

/**
 * The characters that draw a text, in reading order: each letter in the form of its place in the word. The result is what
 * a browser draws with Noto Sans Arabic; letters without presentation forms come out as private codes of our font files.
 */
export function shapeArabic(text: string): string {
  if (!hasArabic(text)) return text;
  const codes = Array.from(composeFirstMark(text), (character) => character.codePointAt(0) as number);
  const types = codes.map(joining);
  const shaped: number[] = [];
  let before = -1;
  for (let at = 0; at < codes.length; at++) {
    const type = types[at];
    if (type === "transparent") {
      shaped.push(codes[at]);
      continue;
    }
    const joinedBefore = joinsForward(types[before]);
    before = at;
    if (type !== "dual" && type !== "right") {
      shaped.push(codes[at]);
      continue;
    }
    let after = at + 1;
    while (types[after] === "transparent") after++;
    const ligature = codes[at] === LAM ? LAM_ALEF[codes[after]] : undefined;
    if (ligature) {
      shaped.push(ligature[joinedBefore ? 1 : 0]);
      for (let mark = at + 1; mark < after; mark++) shaped.push(codes[mark]);
      before = at = after;
      continue;
    }
    shaped.push(letterForm(codes[at], joinedBefore, type === "dual" && joinsBackward(types[after])));
  }
  return ligatures(shaped.map((code) => String.fromCodePoint(code)).join(""));
}

/** The letter itself where it has no form for its place. */
function letterForm(letter: number, joinedBefore: boolean, joinedAfter: boolean): number {
  const [isolated, final, initial, medial] = ARABIC_FORMS[letter] ?? [letter, ...privateForms(letter)];
  if (joinedBefore) return (joinedAfter && medial) || final || isolated || letter;
  return (joinedAfter && initial) || isolated || letter;
}

function privateForms(letter: number): readonly [final: number, initial: number, medial: number] {
  const [, final, initial, medial] = JOINED[letter] ?? ["R", 0, 0, 0];
  return [final, initial, medial];
}

/**
 * The pieces of one line, which are shaped one by one, with joiners where a cut runs through joined letters, so that
 * both sides keep their joined forms.
 */
export function joinAcrossPieces(pieces: readonly string[]): string[] {
  const joined = [...pieces];
  if (!pieces.some(hasArabic)) return joined;
  const joiner = String.fromCodePoint(ZWJ);
  for (let next = 1; next < pieces.length; next++) {
    const last = joiningTypes(pieces[next - 1]).at(-1);
    const first = joiningTypes(pieces[next])[0];
    if (last !== "dual" || (first !== "dual" && first !== "right")) continue;
    joined[next - 1] += joiner;
    joined[next] = joiner + joined[next];
  }
  return joined;
}

const joiningTypes = (text: string) =>
  Array.from(text, (character) => joining(character.codePointAt(0) as number)).filter((type) => type !== "transparent");

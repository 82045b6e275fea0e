/** The characters for a Hebrew letter together with marks, by the two in canonical order. */
const FORMS: ReadonlyMap<string, string> = new Map(
  Array.from({ length: 0xfb4b - 0xfb2a + 1 }, (_, i) => String.fromCodePoint(0xfb2a + i)).map((form) => [
    form.normalize("NFD"),
    form,
  ]),
);
const MARKED_LETTER = /([\u05d0-\u05ea])([\u0591-\u05c7]+)/g;
/** Those that stand inside a letter, over it, and over one end of it. */
const PLACED_MARKS = /[\u05b7-\u05b9\u05bc\u05bf\u05c1\u05c2]/g;

/**
 * Hebrew letters with the marks that fonts can't just centre on them, as one character each: the dot that tells shin from
 * sin stands over one end of the letter.
 */
export function composeHebrew(text: string): string {
  return text.replace(MARKED_LETTER, (whole, letter: string, marks: string) => {
    const placed = marks.match(PLACED_MARKS) ?? [];
    const choices = [placed, ...placed.map((mark) => [mark])];
    for (const chosen of choices) {
      const form = FORMS.get((letter + chosen.join("")).normalize("NFD"));
      if (form) return form + [...marks].filter((mark) => !chosen.includes(mark)).join("");
    }
    return whole;
  });
}

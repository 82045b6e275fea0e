/*
 * Checks how a replacement gets into a text and its styled runs, for one word given by its offsets
 * and for a word that recurs in several texts.
 */
import { expect, test } from "vitest";
import { type SpellItem, withWordReplaced, withWordReplacedAll } from "./spellCheck";

const bold = (text: string) => ({ text, bold: true });
const item = (text: string, rich?: SpellItem["rich"]): SpellItem => ({ id: "a", page: 1, text, rich, markup: "a" });

// The word is at 2 to 5. The runs are kept only if they still join to the new text, which takes
// one run that holds the whole word.
test.each([
  ["in one style", [{ text: "A " }, bold("dor"), { text: " here" }], [{ text: "A " }, bold("door"), { text: " here" }]],
  ["in two styles", [{ text: "A d" }, bold("or here")], undefined],
  ["with looks that are not the text's", [{ text: "A dor" }], undefined],
])("a word %s is replaced", (_, rich, expected) => {
  expect(withWordReplaced(item("A dor here", rich), { start: 2, end: 5 }, "door")).toEqual(
    item("A door here", expected),
  );
});

test("a word is replaced wherever it stands by itself", () => {
  const items = [item("dor, dork, Dor, dor's dor"), item("door")];
  // "dork", "Dor" and "dor's" stay, and the second text is left out of the result because nothing
  // in it changed.
  expect(withWordReplacedAll(items, "dor", "door").map(({ text }) => text)).toEqual(["door, dork, Dor, dor's door"]);
});

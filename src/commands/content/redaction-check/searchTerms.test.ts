import { expect, test } from "vitest";
import { quotedNames, quotedTerms, searchTermsOf, termsIn } from "./searchTerms";

test.each([
  [["Jane  Sommerfeld"], ["jane sommerfeld", "jane", "sommerfeld"]],
  [
    ["100", "No 7", " - ", "(0)", "B"],
    ["100", "no 7"],
  ],
  [["Tür 12-345"], ["tür 12-345"]],
  [["Mary", "mary"], ["mary"]],
  [
    ["Mr Sommer-", "feld"],
    ["mr sommer-", "sommer", "feld", "sommerfeld"],
  ],
])("what is looked for after redacting %j", (areaTexts, terms) => {
  expect(searchTermsOf(areaTexts)).toMatchObject({ terms, note: null });
});

test("what can't all be looked for is told", () => {
  expect(searchTermsOf(null).note).toMatch(/^the redacted text could not be read/);
  const many = searchTermsOf([Array.from({ length: 300 }, (_, index) => `word${index}`).join(" ")]);
  expect([many.terms.length, many.note]).toEqual([200, "only 200 of the 301 redacted words were searched for"]);
  expect(searchTermsOf(["a ".repeat(2000)]).note).toMatch(/^the text under an area was longer than 4000/);
});

test.each([
  ["See plot 12", "plot", true],
  ["See plots", "plot", false],
  ["replot, then PLOT.", "plot", true],
  ["über", "ber", false],
  ["𝒜plot", "plot", false],
  ["Mu\u0308ller", "müller", true],
  ["<b>M&#xFC;ller &amp; Roe</b>", "müller & roe", true],
  ["to:Haus%20M%C3%BCller", "müller", true],
  ['"\\nJane\n Roe"', "jane roe", true],
])("in %j stands the whole word %j: %s", (text, term, isThere) => {
  expect(termsIn(text, [term])).toEqual(isThere ? [term] : []);
});

test("findings quote words as the file writes them, and a few only", () => {
  expect(quotedNames("For Jane Sommerfeld, by JANE", ["jane", "sommerfeld"])).toBe('"Jane Sommerfeld"');
  expect(quotedTerms(["a b", "a", "c", "d", "e"])).toBe('"a b", "c", "d" and 1 more');
});

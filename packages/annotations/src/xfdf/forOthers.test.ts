/*
 * Checks the text made for other programs: it has to show a measurement's comment, escaped, and
 * still read back to the same markups.
 */
import { expect, test } from "vitest";
import { updateAnnotation } from "../model/operations/createAndUpdate";
import { labelAndComment } from "../model/operations/labelAndComment";
import { sampleMeasures } from "../pdf/testMeasures";
import { readXfdf, writeXfdf } from "./documents";
import { xfdfForOthers } from "./forOthers";

test("other programs read the comments on measurements, and a text of our own comes back as it was", () => {
  const [area, line] = ["polygon", "line"].map((type) => sampleMeasures(0).find((markup) => markup.type === type)!);
  const own = updateAnnotation(area, { data: { ...area.data, "quorvel.comment": "Too small <b>" } });
  const text = writeXfdf([own, line]);
  const looks = new Map<string, string>();
  const told = xfdfForOthers(text, { words: new Map([[own.id, labelAndComment(own)]]), looks });
  expect(told).toContain(`<contents>${own.contents}\nToo small &lt;b&gt;</contents>`);
  // The two texts differ by design, so both are read and written again before they are compared.
  expect(writeXfdf(readXfdf(told).annotations)).toBe(writeXfdf(readXfdf(text).annotations));
  // Both maps are empty here, which must return the text untouched.
  expect(xfdfForOthers(text, { words: looks, looks })).toBe(text);
});

/*
 * Checks that a subject which only repeats a kind shows as empty while others stay as written, and
 * that the caret and the strikeout of a replacement get different default subjects.
 */
import { expect, test } from "vitest";
import { defaultSubjectFor, shownSubject } from "./subjects";

test.each([
  ["Rectangle", true, false, ""],
  ["Rectangle", false, false, "Rectangle"],
  ["Sticky Note", false, true, ""],
  ["CARET", false, false, ""],
  ["Door 12", true, true, "Door 12"],
])("the subject %s, measured %s, without a tool %s, shows as '%s'", (subject, measured, hasNoTool, shown) => {
  expect(shownSubject(subject, measured, hasNoTool)).toBe(shown);
});

test("the two parts of a replacement have names of their own", () => {
  const subjects = (["caret", "strikeout"] as const).map((type) => defaultSubjectFor("replaceText", type));
  expect([...subjects, defaultSubjectFor("freeText", "freetext")]).toEqual(["Caret", "Strikeout", "Text"]);
});

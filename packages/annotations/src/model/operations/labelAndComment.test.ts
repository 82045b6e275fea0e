/*
 * Checks how the one text of a measurement is split into a label and a comment, and joined again.
 * The markups come from one helper, an area-measured square that has the given words as its
 * contents and a comment in its data only when one is passed. The cases run both ways: joining for
 * other programs, taking the comment off again, and reading what was written elsewhere. The two
 * tables at the end start from an empty label, so that the pattern for figures alone decides.
 */
import { makeScale } from "@quorvel/measure/scales/scale";
import { defaultPrecision } from "@quorvel/measure/units/precision";
import { expect, test } from "vitest";
import { MARKUP_DATA_KEYS } from "../dataKeys";
import { createAnnotation } from "./createAndUpdate";
import { labelAndComment, withCommentApart, withLabelAlone, withTextElsewhere } from "./labelAndComment";

const { comment } = MARKUP_DATA_KEYS;
const settings = { scale: makeScale(1, "mm", 100, "mm"), precision: defaultPrecision };
/**
 * The contents stand after the spread, so they win over whatever createAnnotation put there. The
 * measure's own label need not match them, which is why some tests below set it by hand.
 */
const line = (contents: string, words?: string) => ({
  ...createAnnotation("square", {
    ...{ page: 0, box: { x1: 0, y1: 0, x2: 9, y2: 9 }, rotation: 0 },
    measure: { kind: "area", settings, label: contents },
    data: words === undefined ? {} : { [comment]: words },
  }),
  contents,
});

test("label and comment are one text for others, and two here", () => {
  expect(labelAndComment(line("10.43 sq m", "Too small"))).toBe("10.43 sq m\nToo small");
  expect(labelAndComment(line("10.43 sq m"))).toBe("10.43 sq m");
  const told = (text: string, words?: string) => withTextElsewhere(line("10.43 sq m", words), text).data[comment];
  expect(told("10.43 sq m\rCheck it\rwith Bob")).toBe("Check it\nwith Bob");
  expect(told("Check it", "Too small")).toBe("Check it");
  expect(told("10.43 sq m", "Too small")).toBe("Too small"); // older files don't tell it
  // "5 m" begins this text, but the rest goes on with a letter, so it isn't the label. No line is
  // a figure either, and the whole text becomes the comment.
  expect(withTextElsewhere(line("5 m"), "5 mm gap").data[comment]).toBe("5 mm gap");
  // Here the rest begins with a space, yet the whole line is a figure by itself: a new label, with
  // nothing left over for a comment.
  expect(withTextElsewhere(line("5'"), "5' 6\"").data[comment]).toBeUndefined();
});

test("a text for other programs has all words, and gives label and comment back", () => {
  const drawn = line("10.43 sq m", "Too small");
  const own = { ...drawn, measure: { ...drawn.measure!, label: drawn.contents } };
  const contents = labelAndComment(own);
  expect(contents).toBe("10.43 sq m\nToo small");
  expect(withLabelAlone({ ...own, contents })).toEqual(own);
  // A program that keeps what it doesn't know may have changed the text.
  const changed = withLabelAlone({ ...own, contents: "10.43 sq m\nNow it fits" });
  expect([changed.contents, changed.data[comment]]).toEqual(["10.43 sq m", "Now it fits"]);
  // Neither may be copied: the first has no line break, and the second has neither a known label
  // nor a stored comment to cut off.
  for (const same of [own, line("Two\nlines")]) expect(withLabelAlone(same)).toBe(same);
});

test("what another program wrote on its own measurement is its comment", () => {
  const read = (text: string) => {
    const { contents, data } = withCommentApart(line(text));
    return [contents, data[comment]];
  };
  expect(read("15.90 sq m\rCheck the wall")).toEqual(["15.90 sq m", "Check the wall"]);
  const [words, measured] = ["15.90 sq m\rCheck", line("")];
  const told = withCommentApart({ ...measured, contents: words, measure: { ...measured.measure!, label: words } });
  expect(told.measure?.label).toBe("15.90 sq m"); // it is drawn once the markup is changed here
  // Without a figure there is no label to keep, so the words stay as contents and become the
  // comment as well. Joining them again gives them only once, because equal texts are not
  // repeated.
  expect(read("Too short")).toEqual(["Too short", "Too short"]);
  expect(labelAndComment(withCommentApart(line("Too short")))).toBe("Too short");
  expect(read("15.90 sq m")).toEqual(["15.90 sq m", undefined]);
  // This label is no lone figure and would be taken for a comment. The precision in the data marks
  // it as measured here, and so does passing false below.
  const own = { ...line("2.76 sq m net, 3.26 sq m gross"), data: { [MARKUP_DATA_KEYS.precision]: 2 } };
  expect(withCommentApart(own)).toBe(own);
  const savedHere = line("2.76 sq m net, 3.26 sq m gross");
  expect(withCommentApart(savedHere, false)).toBe(savedHere);
});

test.each([
  ...["15.90 sq m", "15,9 m²", "R 1.2 m", "5' 6 1/2\"", "30.7°", "21 %", "1 250.5 mm", "A = 12 ft2", "3 ft 4 in"],
])("%s is a label", (figure) => expect(withTextElsewhere(line(""), figure).data[comment]).toBeUndefined());

// A bare number lacks a unit, and at most two letters may stand before a figure, which rules out
// "see 5 m". The 5000 digits exceed the length limit, so the pattern isn't run on them.
test.each(["5", "2 doors", "12 m too long", "Level 2", "see 5 m", "1".repeat(5000)])("%s is a comment", (words) =>
  expect(withTextElsewhere(line(""), words).data[comment]).toBe(words.slice(0, 5000)),
);

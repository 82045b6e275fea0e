/*
 * Checks that a markup which went out as XFDF and lost its private data elsewhere is joined again
 * with the record it came from. The helper writes the markup, strips that data, applies an edit to
 * the text and reads it back; withXfdfEdits then compares the result with the original.
 */
import { expect, test } from "vitest";
import type { Annotation } from "../../model/markupRecord";
import { updateAnnotation } from "../../model/operations/createAndUpdate";
import { readXfdf, writeXfdf } from "../../xfdf/documents";
import { reviewNotes } from "../../xfdf/reviewNotes";
import { sampleMarkups } from "../testMarkups";
import { sampleMeasures } from "../testMeasures";
import { withXfdfEdits } from "./editedXfdf";

/** The markup as a text has it that went through a program which drops what it doesn't know. */
function elsewhere(markup: Annotation, edit: (xfdf: string) => string = (xfdf) => xfdf): Annotation {
  // The s flag lets the pattern span line breaks, and the lazy match ends at the nearest closing
  // tag.
  const text = writeXfdf([markup, ...reviewNotes(markup)]).replace(/<quorvel-data>.*?<\/quorvel-data>/gs, "");
  return readXfdf(edit(text)).annotations[0];
}

const DATA = { layer: "Doors", "review.status": "open" };

test.each([...sampleMarkups(), ...sampleMeasures(0)].map((markup) => [`${markup.type} ${markup.id}`, markup] as const))(
  "%s stays the same record when nobody changed it elsewhere",
  (_, markup) => {
    const own = { ...markup, data: { ...DATA, ...markup.data } };
    // Identity is checked, not equality: an unchanged markup must come back as the very same
    // object. Unknown markups are left out because withXfdfEdits returns the read one for them.
    if (markup.type !== "unknown") expect(withXfdfEdits(own, elsewhere(own))).toBe(own);
  },
);

test("what was changed elsewhere comes back, and all else is as it was", () => {
  const square = sampleMarkups().find(({ type }) => type === "square")!;
  const own = updateAnnotation(square, { contents: "Too narrow", data: DATA });
  // A reply that carries a review state, put in before the closing tag. Its "Rejected" must
  // replace the "open" in the data, while the layer stays.
  const note =
    `<text page="0" name="s" rect="0,0,9,9" inreplyto="${own.id}" title="Otto" date="D:20300102000000Z"` +
    ' statemodel="Review" state="Rejected"/></annots>';
  const read = elsewhere(own, (xfdf) => xfdf.replace("Too narrow", "900 mm").replace("</annots>", note));
  const edited = withXfdfEdits(own, read);
  expect(edited).toMatchObject({
    contents: "900 mm",
    rect: own.rect,
    data: { layer: "Doors", "review.status": "rejected" },
  });
});

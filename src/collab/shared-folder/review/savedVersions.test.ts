/*
 * Writes marks beside a drawing's markups and reads them back, for a plain file and for one that
 * counts as signed.
 */
import { makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { makeElement } from "@quorvel/core/guardedXml";
import { expect, test } from "vitest";
import { readSavedMarks, withSavedMarks } from "./savedVersions";

const SCALES = makeElement("quorvel-page-scales", [], ["[]"]);
const MARKS = new Map([
  ["a", ["2.y", "1.x"]],
  ["b<", ["3.z"]],
]);

test.each([
  ["a drawing", "%PDF-1.7", MARKS],
  ["a signed one, which may get nothing but markups,", "%PDF-1.7 /Type /Sig /ByteRange [0 1 2 3]", new Map()],
])("a save of %s tells the versions that it holds", (_, text, told) => {
  const plain = new TextEncoder().encode(text);
  // `withSavedMarks` looks for a signature in `disk.plain` before `bytes`, so both hold the text.
  const disk = { bytes: plain, plain, from: plain };
  const drawing = makeDrawing({ name: "plan.pdf", bytes: plain, pageIds: newPageIds(1), disk });
  const saved = withSavedMarks(drawing, [SCALES], MARKS);
  expect([saved[0], readSavedMarks(saved)]).toEqual([SCALES, told]);
  // Saving without marks drops the element of the save before.
  expect(withSavedMarks(drawing, saved, new Map())).toEqual([SCALES]);
});

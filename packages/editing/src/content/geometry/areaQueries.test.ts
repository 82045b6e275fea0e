/*
 * Checks which objects the area queries report for a page's forms and for its annotations, using
 * an area that begins beyond x = 200. Ids carry the index of the painting operation, preceded by
 * that of the "Do" or the annotation it belongs to, so changing the drawings shifts the expected
 * ids.
 */
import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectFromCoords } from "@quorvel/core/geometry/rect";
import { expect, test } from "vitest";
import { deletePageObjects } from "../objects/object-edits/changeObjects";
import { takePageState } from "../objects/page-objects/pageState";
import { shownOn, testDrawing, testForm } from "../objects/testDrawings";
import { appearancePathIdsInArea, objectIdsInArea } from "./areaQueries";

const isOutside = ({ x1 }: Rect) => x1 > 200;
const OUT = "1 0 0 1 300 0 cm";

test("what lies in an area is found in forms, and whole forms where their box lies there", async () => {
  // Counting operations from 0, the second "f" is number 4, the image 8, the first text 11 and the
  // last "Do" 15. The text in mode 7 paints nothing and is not reported.
  const inner = `1 1 2 2 re f ${OUT} 1 1 2 2 re f 1 1 2 2 re W n BI /W 1 ID x EI BT /F 9 Tf (a) Tj 7 Tr (b) Tj ET /Small Do`;
  const document = await testDrawing(
    `/Form Do ${OUT} 1 1 2 2 re f /Small Do 0 0 0 0 0 0 cm /Small Do`,
    "/XObject << /Form 5 0 R /Small 6 0 R >>",
    { 5: testForm(inner), 6: testForm("1 1 2 2 re f") },
  );
  const state = takePageState(document, 0);
  const found = objectIdsInArea(state, isOutside);
  expect(found).toEqual({ paths: ["p0.4"], images: ["q0.8"], texts: ["x0.11"], forms: ["f0.15", "f4"], unread: 0 });
  deletePageObjects(document, 0, [...found.paths, ...found.images, ...found.texts, ...found.forms]);
  // The page's own path at 301 was not among the ids and stays. So does the last /Small, which the
  // matrix of zeros squeezes into the point 300 0.
  expect(shownOn(document)).toEqual(["f 1 1", "f 301 1", "f 300 0"]);
  expect(objectIdsInArea(state, isOutside, 0).unread).toBe(1);
});

test("paths of annotations are found with the appearances that deleting them leaves behind", async () => {
  const annotation = (x: number, looks: string) =>
    `<< /Subtype /Square /Rect [${x} 0 ${x + 200} 100] /AP << ${looks} >> >>`;
  // Only the second annotation lies in the area. Both its looks are expected in `old`, including
  // the state under /D, and the third annotation, with its empty /N, is the unread one.
  const document = await testDrawing(
    "",
    "",
    { 5: testForm("1 1 2 2 re f"), 6: testForm("") },
    `/Annots [${annotation(0, "/N 5 0 R")} ${annotation(300, "/N 5 0 R /D << /On 6 0 R >>")} ${annotation(0, "/N << >>")}]`,
  );
  const { page, scope } = takePageState(document, 0);
  const { paths, unread, old } = appearancePathIdsInArea(page, scope, isOutside);
  expect([paths, unread, old.map(String)]).toEqual([["pa1.1"], 1, ["5 0 R", "6 0 R"]]);
  // Compares with a newly made rectangle by identity, so no box matches, and without a found path
  // no appearance is listed.
  expect(appearancePathIdsInArea(page, scope, (box) => box === rectFromCoords(0, 0, 1, 1)).old).toEqual([]);
});

import type { PageRotation } from "@quorvel/core/geometry/geometry";
import { addRotations } from "@quorvel/core/geometry/page";
import { rectFromCoords } from "@quorvel/core/geometry/rect";
import { expect, test } from "vitest";
import { testPage, testPdf } from "../testPdfs";
import {
  type CropSpec,
  cropFilePages,
  type PageInfo,
  readPageInfo,
  rotateFilePages,
  viewFractionToUser,
  viewMarginsToUser,
} from "./pageGeometry";

const SIDES = { top: 1, right: 2, bottom: 3, left: 4 };
const ROTATIONS: PageRotation[] = [0, 90, 180, 270];

const boxText = ({ cropBox: { x1, y1, x2, y2 } }: PageInfo) => [x1, y1, x2, y2].join(" ");

test.each([
  ["", { cropped: false, rotation: 0, width: 200, height: 100 }],
  ["/CropBox [0 0 200 99.995]", { cropped: false }],
  ["/CropBox [150 90 -50 10] /Rotate 450", { cropped: true, rotation: 90, width: 80, height: 150 }],
  ["/CropBox [300 300 400 400] /Rotate -90", { cropped: false, rotation: 270, width: 100, height: 200 }],
  ["/MediaBox [0 0 0 0] /CropBox (no box)", { width: 612, height: 792 }],
])("a page with %s", async (entries, facts) => {
  expect((await readPageInfo(testPdf({ 3: testPage(entries) })))[0]).toMatchObject(facts);
});

const TREE = "<< /Type /Pages /Count 2 /Kids [3 0 R 4 0 R] /CropBox [0 0 50 50] >>";
const FILE = testPdf({ 2: TREE, 3: testPage("/Rotate 90 /CropBox [10 10 190 90]"), 4: testPage() });

test.each<[string, CropSpec, string, string]>([
  ["reset", { kind: "reset" }, "0 0 200 100", "0 0 200 100"],
  ["margins as seen", { kind: "margins", margins: { ...SIDES, left: -9 } }, "11 10 187 88", "0 3 48 49"],
  ["a box", { kind: "box", box: rectFromCoords(20, 20, 999, 60) }, "20 20 200 60", "20 20 200 60"],
  ["boxes", { kind: "boxes", boxes: new Map([[1, rectFromCoords(1, 2, 30, 40)]]) }, "10 10 190 90", "1 2 30 40"],
])("cropping by %s", async (_, spec, first, second) => {
  expect((await readPageInfo(await cropFilePages(FILE, [0, 1, 1], spec))).map(boxText)).toEqual([first, second]);
});

test("a crop that leaves nothing is refused", async () => {
  const away: CropSpec = { kind: "box", box: rectFromCoords(500, 500, 600, 600) };
  const meeting: CropSpec = { kind: "margins", margins: { top: 60, right: 0, bottom: 60, left: 0 } };
  for (const spec of [away, meeting]) {
    await expect(cropFilePages(FILE, [1], spec)).rejects.toMatchObject({
      code: "size",
      message: "The crop leaves nothing of page 2.",
    });
  }
  await expect(cropFilePages(FILE, [2], { kind: "reset" })).rejects.toMatchObject({
    code: "range",
    message: "Page 3 is not in this document.",
  });
});

test("pages turn by quarters", async () => {
  const turned = async (by: number) =>
    (await readPageInfo(await rotateFilePages(FILE, [0, 1], by))).map((page) => page.rotation);
  expect([await turned(-90), await turned(45), await turned(720)]).toEqual([
    [0, 270],
    [180, 90],
    [90, 0],
  ]);
});

test("margins and fractions as seen lead to the page's own space and back", () => {
  expect(viewMarginsToUser(SIDES, 90)).toEqual({ left: 1, top: 2, right: 3, bottom: 4 });
  const box = rectFromCoords(10, 20, 110, 220);
  for (const rotation of ROTATIONS) {
    const back = addRotations(0, -rotation);
    expect(viewMarginsToUser(viewMarginsToUser(SIDES, rotation), back)).toEqual(SIDES);
    expect(viewFractionToUser({ left: 0, top: 0, right: 1, bottom: 1 }, box, rotation)).toEqual(box);
  }
  // The left half of a page that is turned clockwise is the lower half of the page itself.
  expect(viewFractionToUser({ left: 0, top: 0, right: 0.5, bottom: 1 }, box, 90)).toEqual(
    rectFromCoords(10, 20, 110, 120),
  );
});

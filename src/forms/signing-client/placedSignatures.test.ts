/*
 * Puts signature markups on sheets of 842 by 595 points and checks the rectangle, the turn and the
 * strokes that come out. Pictures bring a rotation of their own, while ink takes the turn of its
 * sheet.
 */
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { makePageGeometry } from "@quorvel/core/geometry/page";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import { SIGNATURE_DATA_KEYS } from "@quorvel/forms/fields/dataKeys";
import { expect, test } from "vitest";
import { placedSignatures } from "./placedSignatures";

const data = { [SIGNATURE_DATA_KEYS.role]: "signature" };
const image = { mimeType: "image/png", dataBase64: "", pixelWidth: 3, pixelHeight: 1 } as const;
/**
 * Each is 150 wide and 50 high. BELOW has only 5 of the 20 points under it, so the missing 15 are
 * added on top: 55 becomes 70.
 */
const [LEFT, BELOW, MIDDLE] = [
  { x1: 0, y1: 300, x2: 150, y2: 350 },
  { x1: 300, y1: 5, x2: 450, y2: 55 },
  { x1: 300, y1: 300, x2: 450, y2: 350 },
];

/** Where the signature goes: as the picture, with 20 points for the texts below what people see upright. */
test.each([
  ["in the middle", MIDDLE, 0, 0, [300, 280, 450, 350]],
  ["at the lower edge", BELOW, 0, 0, [300, 0, 450, 70]],
  ["turned against the sheet", MIDDLE, 90, 0, [350, 250, 420, 400]],
  ["on a turned sheet", MIDDLE, 90, 90, [350, 250, 420, 400]],
  ["at the edge of a turned sheet", LEFT, 270, 270, [30, 250, 100, 400]],
  ["tilted", MIDDLE, 10, 0, [297, 267, 453, 363]],
] as const)("a signature %s", (_, box, rotation, sheetTurn, expected) => {
  // A sheet needn't begin at 0, 0: the second round shifts sheet and markup alike, and the result
  // has to shift with them.
  for (const [dx, dy] of [
    [0, 0],
    [-842, -595],
  ] as const) {
    const moved = { x1: box.x1 + dx, y1: box.y1 + dy, x2: box.x2 + dx, y2: box.y2 + dy };
    const sheetBox = { x1: dx, y1: dy, x2: 842 + dx, y2: 595 + dy };
    const sheet = readerSpace(makePageGeometry(0, sheetBox, { rotation: sheetTurn }));
    const markup = createAnnotation("stamp", {
      page: 0,
      box: moved,
      rotation,
      name: "Signature",
      image,
      data,
      strokeWidth: 0,
    });
    const [placed] = placedSignatures([markup], () => sheet);
    const [x1, y1, x2, y2] = placed!.appearance.rect.map(Math.round);
    expect([x1 - dx, y1 - dy, x2 - dx, y2 - dy]).toEqual(expected);
    // A tilt of 10 degrees goes to the nearest quarter, 0; the rectangle encloses the tilted
    // picture instead.
    expect(placed!.appearance.turn).toBe(rotation === 10 ? 0 : rotation);
  }
});

test("a drawn signature stays upright on a turned sheet", () => {
  const sheet = readerSpace(makePageGeometry(0, { x1: 0, y1: 0, x2: 842, y2: 595 }, { rotation: 90 }));
  const strokes = [
    [
      { x: 300, y: 300 },
      { x: 300, y: 400 }, // to the right, as people see it
    ],
  ];
  const markup = createAnnotation("ink", { page: 0, strokes, highlighter: false, data });
  const { graphic } = placedSignatures([markup], () => sheet)[0]!.appearance;
  if (graphic?.kind !== "ink") expect.fail("It is no drawn signature");
  const [from, to] = graphic.strokes[0]!;
  // The stroke runs 100 up the unturned page, and to the right once the sheet's 90 degrees are
  // taken out. Differences are compared because turning also moves the points.
  expect([to!.x - from!.x, to!.y - from!.y]).toEqual([100, 0]);
});

/*
 * Pins down the rules for initials, uploads, blank pictures, ink placement and font sizes with
 * plain values, so no canvas or font is needed. The ink cases use numbers that give a scale of
 * exactly 2, which makes the expected corners easy to check by hand.
 */
import type { ImageSignature } from "@quorvel/forms/fields/signaturePicture";
import { expect, test } from "vitest";
import { canSign, fitInk, fittingFontSize, initialsOf, inkPicture, uploadProblem } from "./drawnSignatures";

// The second name splits at spaces and the hyphen into six words, J L D L T G, and is cut to four.
// Brackets and outer spaces add nothing.
test.each([
  ["Ada Müller", "AM"],
  ["jean-luc de la tour grande", "JLDL"],
  ["  (Ömer) 3rd ", "Ö3"],
  ["", ""],
])("the initials of %j are %j", (name, initials) => {
  expect(initialsOf(name)).toBe(initials);
});

// Files without a type are judged by their ending, in either case. 2,097,153 is one byte over the
// limit.
test.each([
  [{ name: "a.png", type: "", size: 5 }, null],
  [{ name: "a.gif", type: "image/gif", size: 5 }, "Use a PNG or JPEG image."],
  [{ name: "a.JPG", type: "", size: 2_097_153 }, "The image is over 2 MB."],
  [{ name: "a", type: "image/png", size: 0 }, "The file is empty."],
])("an upload of %j is answered by %j", (file, problem) => {
  expect(uploadProblem(file)).toBe(problem);
});

// The repeated point and the one with NaN fall away, and the single point left still counts as a
// signature.
test("blank pictures sign nothing", () => {
  const ink = inkPicture(
    [
      [
        { x: 1, y: 1 },
        { x: 1, y: 1 },
        { x: Number.NaN, y: 2 },
      ],
    ],
    "#000000",
  );
  const empty = inkPicture([[], [{ x: Number.NaN, y: 0 }]], "#000000");
  const image = { kind: "image", pixelWidth: 0, pixelHeight: 5, dataBase64: "AA" } as ImageSignature;
  expect(ink.strokes).toEqual([[{ x: 1, y: 1 }]]);
  expect([canSign("signature", ink, null), canSign("initials", ink, empty), canSign("signature", image, ink)]).toEqual([
    true,
    false,
    false,
  ]);
  expect(() => inkPicture([], "red-ish")).toThrow("Not a colour");
});

test("ink fills its box upright, whichever way the page is turned", () => {
  // The line width of 2 adds 1 on each side, so 98 by 48 becomes 100 by 50 and fills the box at
  // scale 2. The first point lies 1 inside the bounds and so lands 2 from the edges.
  const ink = {
    ...inkPicture(
      [
        [
          { x: 0, y: 0 },
          { x: 98, y: 48 },
        ],
      ],
      "#000000",
    ),
    width: 2,
  };
  const rounded = (turn: 0 | 90 | 180) => {
    const box = turn === 90 ? { x1: 0, y1: 0, x2: 100, y2: 200 } : { x1: 0, y1: 0, x2: 200, y2: 100 };
    return fitInk(ink, box, turn).strokes[0].map(({ x, y }) => [Math.round(x), Math.round(y)]);
  };
  // Down to the right, as it was written.
  expect(rounded(0)).toEqual([
    [2, 98],
    [198, 2],
  ]);
  expect(rounded(90)).toEqual([
    [2, 2],
    [98, 198],
  ]);
  expect(rounded(180)).toEqual([
    [198, 2],
    [2, 98],
  ]);
});

test("a text gets the largest size that fits", () => {
  // Twice the size is the width here: a limit of 10 gives 5, 1000 stops at the maximum, and 1
  // still gives the smallest size.
  expect([10, 1000, 1].map((limit) => fittingFontSize(48, limit, (size) => size * 2))).toEqual([5, 48, 1]);
});

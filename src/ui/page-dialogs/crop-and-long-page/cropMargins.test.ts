/*
 * Checks the crop margin arithmetic: from a part of a page to margins as seen, from a page to the
 * smaller sheets it can hold, and from typed text to points and back. The cases share one page of
 * 900 by 600 points whose crop box doesn't start at 0.
 */
import { makePageGeometry } from "@quorvel/core/geometry/page";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import { expect, test } from "vitest";
import { marginsOfPart, readMargins, sheetSizes, typedMargins } from "./cropMargins";

const crop = { x1: 10, y1: 20, x2: 910, y2: 620 };
const page = makePageGeometry(0, crop);
const boxes = { crop, trim: null, art: null, bleed: null, rotation: 0 } as const;

test("a part of a page gives the margins as the page is seen", () => {
  const part = { x1: 20, y1: 40, x2: 880, y2: 580 };
  expect(marginsOfPart(readerSpace(page), part)).toEqual({ left: 10, right: 30, bottom: 20, top: 40 });
  // Clockwise by a quarter turn the left side is the top.
  const turned = readerSpace({ ...page, rotation: 90, userUnit: 2 });
  // The user unit of 2 doubles the numbers: the 10 points at the left become 20 at the top.
  expect(marginsOfPart(turned, part)).toEqual({ top: 20, bottom: 60, left: 40, right: 80 });
  expect(marginsOfPart(readerSpace(page), { ...part, x1: 0 }).left).toBe(0);
});

test("only smaller sheets are offered, in the page's own direction", () => {
  // The trim box is off by 2 points and is offered; the art box is off by 0.4, below the least
  // difference of 0.5.
  const sizes = sheetSizes({ ...boxes, trim: { ...crop, x1: 12 }, art: { ...crop, x1: 10.4 } }, readerSpace(page));
  const labels = sizes.map(({ label }) => label);
  expect([labels[0], labels.includes("A4"), labels.includes("A3"), labels.includes("Art box")]).toEqual([
    ...["Trim box", true, false, false],
  ]);
  // A5 lying is about 595.3 points wide, and half of the remaining 304.7 goes to the left.
  expect(sizes.find(({ label }) => label === "A5")?.margins.left).toBeCloseTo(152.4, 0);
});

test.each([
  [{ top: "10", bottom: "0", left: "0", right: "1,5" }, true],
  [{ top: "0", bottom: "0", left: "0", right: "" }, false],
  [{ top: "10", bottom: "-1", left: "0", right: "0" }, false],
  [{ top: "x", bottom: "1", left: "0", right: "0" }, false],
])("margins %o can be used: %s", (typed, isUsable) => {
  const margins = readMargins(typed, "mm");
  expect(margins !== null).toBe(isUsable);
  if (margins) expect(typedMargins(margins, "mm")).toEqual({ ...typed, right: "1.5" });
});

/*
 * Checks which changes leave a stamped look valid, and pins the fingerprint itself. The stamp and
 * the direct comparison of two markups have to agree on each change, since the picture cache may
 * decide by either.
 */
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import { createAnnotation, updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { expect, test } from "vitest";
import { looksAlike, ownLookStillValid, stampOwnLook } from "./ownLook";

const square = createAnnotation("square", { page: 0, box: { x1: 0, y1: 0, x2: 9, y2: 9 }, rotation: 0 });

test.each([
  [{ author: "Ana", subject: "Door" }, true],
  [{ page: 3 }, true],
  [{ strokeWidth: 1.0001 }, true],
  [{ strokeWidth: 2 }, false],
  [{ contents: "other" }, false],
])("a markup changed by %j keeps its own look: %j", (change, isValid) => {
  expect(ownLookStillValid({ ...stampOwnLook(square), ...change } as typeof square)).toBe(isValid);
  expect(looksAlike(square, { ...square, ...change } as typeof square)).toBe(isValid);
  expect(ownLookStillValid(updateAnnotation(square, change))).toBe(false); // it was never stamped
});

test("a look has the fingerprint that files hold of it, in whatever order its parts come", () => {
  // Rounded to thousandths, x1 counts as 10 and y1 as 0, and names are sorted, so neither tiny
  // differences nor the order reach the text that is hashed.
  const box = { y2: 44.5, x1: 10.00049, y1: -0.0001, x2: 30 };
  const markup = createAnnotation("square", { id: "a", page: 0, box, rotation: 0, contents: 'A "box"\n' });
  expect(stampOwnLook(markup).data[MARKUP_DATA_KEYS.ownLook]).toBe("972331b387439ba0");
});

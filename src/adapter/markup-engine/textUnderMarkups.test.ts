/*
 * Follows one highlight through a text cache as its page is unread, read, invalidated alone and
 * then invalidated with all others, checking which direction is told at each stage.
 */
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { PageTextCache } from "@quorvel/text/page-text/pageTextCache";
import { expect, test } from "vitest";
import { textMarkupDirection, watchTextDirection } from "./textUnderMarkups";

test("the direction of a text markup is told once the page's text is known, or runs one way only", async () => {
  // Pages without text runs hold nothing that runs from right to left.
  const texts = new PageTextCache({ pageCount: 2, textRuns: async () => [] });
  const off = watchTextDirection(texts);
  const corners = [
    [0, 0],
    [9, 0],
    [9, 9],
    [0, 9],
  ].map(([x, y]) => ({ x, y }));
  const [a, b, c, d] = corners;
  const highlight = (...quad: typeof corners) =>
    createAnnotation("highlight", {
      page: 0,
      quads: [quad as unknown as readonly [typeof a, typeof b, typeof c, typeof d]],
    });
  expect(textMarkupDirection(null, highlight(a, b, c, d))).toBe("ltr");
  // The first edge goes from x = 9 to 0: a mirrored quad tells its direction without any text.
  expect(textMarkupDirection(texts, highlight(b, a, d, c))).toBe("rtl");
  expect(textMarkupDirection(texts, highlight(a, b, c, d))).toBeNull();
  await texts.get(0);
  texts.invalidate(0);
  // The page is remembered as running one way only.
  expect(textMarkupDirection(texts, highlight(a, b, c, d))).toBe("ltr");
  texts.invalidate(); // pages were moved
  expect(textMarkupDirection(texts, highlight(a, b, c, d))).toBeNull();
  off();
});

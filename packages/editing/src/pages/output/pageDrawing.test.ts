/*
 * Checks that new content starts in the page's initial graphics state, however unbalanced the
 * page's own q and Q are.
 */
import { expect, test } from "vitest";
import { contentOf, testDrawing } from "../../content/objects/testDrawings";
import { drawOver } from "./pageDrawing";

// In the second row two stray Q pop two of the q in front, which leaves one for the closing Q.
test.each([
  ["q 1 w Q", "q", "Q"],
  ["1 w Q Q", "q q q", "Q"],
  ["q q 2 0 0 2 0 0 cm Q", "q", "Q Q"],
  ["(Q ) Tj", "q", "Q"],
])("what is drawn over %s starts with the state of the page", async (own, before, after) => {
  const document = await testDrawing(own);
  drawOver(document, document.getPage(0).node, "5 w");
  expect(contentOf(document).replace(/ +/g, " ")).toBe(`${before} ${own} ${after} 5 w`);
});

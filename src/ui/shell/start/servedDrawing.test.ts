/*
 * Runs servedDrawing on whole page addresses: paths resolve against the page, and foreign,
 * unparsable or absent addresses give null.
 */
import { expect, test } from "vitest";
import { servedDrawing } from "./servedDrawing";

// The blob row shares the page's origin, so the protocol check is what turns it away.
test.each([
  ["", null],
  ["?drawing=", null],
  ["?drawing=/drawings/key/Plan%20A.pdf", "http://127.0.0.1:4173/drawings/key/Plan%20A.pdf"],
  ["?drawing=samples/plan.pdf", "http://127.0.0.1:4173/samples/plan.pdf"],
  ["?drawing=https://example.com/plan.pdf", null],
  ["?drawing=//example.com/plan.pdf", null],
  ["?drawing=blob:http://127.0.0.1:4173/1", null],
  ["?drawing=http://[", null],
])("an address with %j opens %j", (query, drawing) => {
  expect(servedDrawing(`http://127.0.0.1:4173/${query}`)).toBe(drawing);
});

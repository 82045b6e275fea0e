/*
 * Checks which dialog filters an accept attribute turns into.
 */
import { expect, test } from "vitest";
import { filtersFor } from "./fileChoices";

test.each([
  ["image/png,image/jpeg", ["png", "jpg", "jpeg"]],
  ["application/pdf,.pdf, .JPG", ["pdf", "jpg"]],
  [".csv,text/csv,text/plain", ["csv", "txt"]],
  ["", null],
])("a field that accepts %j shows the files that fit first", (accept, extensions) => {
  // With nothing accepted, the catch-all filter itself comes first and no others remain.
  const [first, ...others] = filtersFor(accept);
  expect(first!.extensions).toEqual(extensions ?? ["*"]);
  expect(others.map(({ name }) => name)).toEqual(extensions ? ["All files"] : []);
});

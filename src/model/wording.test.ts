/*
 * Pins down that names are counted in code points, once unseen characters are gone.
 */
import { expect, test } from "vitest";
import { shortenName } from "./wording";

test.each([
  ["ab 🏠🏠", "ab…"],
  ["ab 🏠", "ab 🏠"],
  ["a\u202eb\ncd", "abcd"],
  ["👷\u200d♀️", "👷\u200d♀️"],
])("%j is shown as %j where four characters fit", (name, shown) => {
  expect(shortenName(name, 4)).toBe(shown);
});

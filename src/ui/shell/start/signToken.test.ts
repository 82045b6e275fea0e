/*
 * Holds signTokenFromUrl to exactly 43 characters of its alphabet.
 */
import { expect, test } from "vitest";
import { signTokenFromUrl } from "./signToken";

test("only a whole token makes a signing link", () => {
  // 4 × 10 + 3 = 43 characters.
  const token = `${"aZ09".repeat(10)}-_x`;
  expect(signTokenFromUrl(`?a=1&sign=${token}`)).toBe(token);
  // The last two decode to 43 characters again, but end in a slash or an equals sign.
  const others = [
    "",
    `sign=${token}x`,
    `sign=${token.slice(1)}`,
    `sign=${token.slice(1)}%2F`,
    `sign=${token.slice(1)}%3D`,
  ];
  for (const query of others) expect(signTokenFromUrl(`?${query}`)).toBeNull();
});

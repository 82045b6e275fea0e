/*
 * Checks how a typed query is read, and which numbers of a text it then finds.
 */
import { expect, test } from "vitest";
import { findBatesTokens, parseBatesQuery } from "./batesNumbers";

test("a query is one number, or a range with the same words around it", () => {
  // The last three each overstep one limit: 16 digits where 15 may stand, a prefix of 41
  // characters where 40 may, and 81 characters in all where 80 may.
  const cases: [string, string | null][] = [
    ["ABC000012", "ABC 12-12 padded"],
    [" ABC-000012 ", "ABC- 12-12 padded"],
    ["ABC000012-ABC000020", "ABC 12-20 padded"],
    ["ABC000012 - 20", "ABC 12-20 padded"],
    ["ABC-12-ABC-20", "ABC- 12-20"],
    ["7", " 7-7"],
    ["ABC000020-ABC000012", null],
    ["ABC000012-XYZ000020", null],
    ["ABC", null],
    ["", null],
    ["1".repeat(16), null],
    [`${"A".repeat(41)}1`, null],
    [`${"A".repeat(40)}1${"B".repeat(40)}`, null],
  ];
  const told = cases.map(([text]) => {
    const query = parseBatesQuery(text);
    return query && `${query.prefix} ${query.from}-${query.to}${query.padded ? " padded" : ""}`;
  });
  expect(told).toEqual(cases.map(([, parts]) => parts));
});

test("a number is found as a whole, and in its own width", () => {
  const found = (query: string, text: string) =>
    findBatesTokens(text, parseBatesQuery(query)!).map((token) => `${token.position}:${token.text}`);
  // Beside the hits stand near misses: a longer number, one with a digit before its prefix, one in
  // lower case and one past the range.
  const text = "ABC000015 ABC 000016, ABC0000150 9ABC000015 ABC00015 abc000015 ABC000021";
  expect(found("ABC000012-ABC000020", text)).toEqual(["0:ABC000015", "10:ABC 000016"]);
  // Without a leading zero in the query any width counts, so ABC00015 is found too.
  expect(found("ABC12-20", text)).toEqual(["0:ABC000015", "10:ABC 000016", "44:ABC00015"]);
  expect(found("A.C000015", text)).toEqual([]);
  expect(found("P5(a)", "P5(a) P5a")).toEqual(["0:P5(a)"]);
  // The text holds 600 matches, but the tokens of one text end at 500.
  expect(found("A1", "A1 ".repeat(600))).toHaveLength(500);
});

/*
 * Checks the rules for item names, join codes and e-mail lists through tables of input and
 * expected output. Random digits are passed in where a test needs a fixed code, while
 * `randomBelow` itself is tested on real draws.
 */
import { expect, test } from "vitest";
import {
  checkItemName,
  fittingFileName,
  formatJoinCode,
  isEmailAddress,
  newJoinCode,
  parseJoinCode,
  randomBelow,
  splitEmailList,
  uniqueItemName,
} from "./namesAndJoinCodes";

test("names that a file system or a person could stumble over are refused", () => {
  // With the limit of 5, "AUX.txt" counts as too long, since length is tested before reserved
  // names.
  const problems = [" ", "abcdef", "a/b", "a\tb", "AUX.txt", "com4", "com5", "end.", " plan "].map(
    (name) => checkItemName(name, 5).problem,
  );
  expect(problems).toEqual([
    ...["empty", "too-long", "forbidden-character", "forbidden-character"],
    ...["too-long", "reserved", null, "dot-end", null],
  ]);
  expect(checkItemName("aux.txt").message).toBe("That name is reserved by the file system.");
  expect(checkItemName('a"b').message).toBe('Names cannot contain \\ / : * ? " < > |');
});

test.each([
  ['A-101: "Ground/floor?".pdf', "A-101- -Ground-floor--.pdf"],
  [" plan . ", "plan"],
  ["con.pdf", "con-.pdf"],
  ["\t..", "-"],
  [" ", "drawing.pdf"],
  [`${"ü".repeat(300)}.pdf`, `${"ü".repeat(251)}.pdf`],
])("a file that somebody called %j elsewhere becomes %j", (name, fitting) => {
  // The result must pass `checkItemName` as well. In the long name ".pdf" takes 4 of the 255
  // characters, which leaves 251 for the stem.
  expect([fittingFileName(name), checkItemName(fitting).ok]).toEqual([fitting, true]);
});

test("a taken name gets the next free number before its extension", () => {
  const taken = ["Plan.pdf", "plan (2).pdf", "plan (3).pdf", "v1.drawings of the roof"];
  expect(uniqueItemName("roof.pdf", taken)).toBe("roof.pdf");
  expect(uniqueItemName("plan.pdf", taken)).toBe("plan (4).pdf");
  expect(uniqueItemName("plan (3).pdf", taken)).toBe("plan (4).pdf");
  // The dot is 21 characters from the end, too far to begin an extension, so the number goes last.
  expect(uniqueItemName("v1.drawings of the roof", taken)).toBe("v1.drawings of the roof (2)");
});

test("join codes are read in every form that people copy them in", () => {
  const code = "123456789";
  const forms = ["123 456 789", "123.456.789", formatJoinCode(code), `https://x.example/?join=${formatJoinCode(code)}`];
  for (const form of [...forms, `https://x.example/#/join/session/${code} `]) expect(parseJoinCode(form)).toBe(code);
  for (const other of ["12345678", "1234567890", "join", ""]) expect(parseJoinCode(other)).toBeNull();
  expect(formatJoinCode("12 34")).toBe("12 34");
});

test("a new join code is free, and the search for one ends", () => {
  // The first nine draws spell the used "100000000", as the leading digit is 1 plus its draw. The
  // next nine spell "999999999".
  const digits = [0, 0, 0, 0, 0, 0, 0, 0, 0, 8, 9, 9, 9, 9, 9, 9, 9, 9];
  expect(newJoinCode(new Set(["100000000"]), () => digits.shift()!)).toBe("999999999");
  expect(() => newJoinCode(new Set(["100000000"]), () => 0)).toThrow("Could not find a free join code.");
  // In 300 draws it is practically impossible that one of three values never comes up.
  const drawn = new Set(Array.from({ length: 300 }, () => randomBelow(3)));
  expect([...drawn].sort()).toEqual([0, 1, 2]);
});

test("a list of addresses gives each once, and what is none as it was typed", () => {
  expect(splitEmailList("Ann@Site.example; ann@site.example,\n@nobody  bob.lee+x@a-b.co.uk")).toEqual({
    valid: ["ann@site.example", "bob.lee+x@a-b.co.uk"],
    invalid: ["@nobody"],
  });
  // The last address has 255 characters, one more than is allowed.
  const others = ["a@b", "a..b@c.de", "a@-b.de", "a@b-.de", "a b@c.de", `${"a".repeat(250)}@b.de`];
  expect(others.filter(isEmailAddress)).toEqual([]);
});

/*
 * Runs small programs on given stacks and compares the values left, the top one last. A null
 * result means that the run failed, whereas a refused program never gets as far as running.
 */
import { expect, test } from "vitest";
import { readCalculator } from "./calculator";

const read = (program: string) => readCalculator(new TextEncoder().encode(program));

// In the roll row the stack 1 2 3 4 5 becomes 1 5 2 3 4, and index 2 then copies the 2.
test.each([
  ["{ add 2 mul }", [1, 2], [6]],
  ["{ 0 div exch 7 -2 idiv }", [1, 2], [0, 1, -3]],
  ["{ 2 copy gt { exch } if } % the larger", [5, 3], [3, 5]],
  ["{ lt { 1 } { 2 } ifelse }", [5, 3], [2]],
  ["{ 3 4 5 4 1 roll 2 index }", [1, 2], [1, 5, 2, 3, 4, 2]],
  ["{ 1 -1 atan exch pop exch pop }", [1, 2], [135]],
  ["{ sqrt exch not }", [1, -4], [0, 0]],
  ["{ and 6 3 and true false or }", [1, 2], [0, 2, 1]],
  ["{ 1 bitshift }", [1, 2], [1, 4]],
  ["{ 7.5 2.5 idiv 7.5 2.5 mod 1 0.5 idiv }", [1, 2], [1, 2, 3, 1, 0]],
  ["{ pop pop pop }", [1, 2], null],
  ["{ { 1 } }", [1, 2], null],
  ["{ 1 if }", [1, 2], null],
  ["{ pop 1 roll }", [1], null],
  [`{ ${"dup ".repeat(200)} }`, [1, 2], null],
])("the program %.40s", (program, inputs, expected) => {
  const results = read(program)!.run(inputs, expected?.length ?? 1);
  // Rounds to six places, since atan goes through radians and may miss 135 by a hair.
  expect(results?.map((value) => Math.round(value * 1e6) / 1e6) ?? null).toEqual(expected);
});

test("a program that leaves too little gives what there is", () => {
  expect(read("{ pop }")!.run([0.5, 1], 3)).toEqual([0.5]);
});

test("programs that aren't whole, know other words or are too long are refused", () => {
  // Fourteen levels, one more than the parser opens.
  const nested = "{".repeat(14) + "}".repeat(14);
  for (const text of [
    "",
    "1 2",
    "{ 1",
    "{ 1e3 }",
    "{ 1 quit }",
    nested,
    `{${"1 ".repeat(5001)}}`,
    `{}${" ".repeat(200_000)}`,
  ]) {
    // The last text has no tokens to count, but its 200,002 bytes exceed 32 × 5000.
    expect(read(text)).toBeNull();
  }
});

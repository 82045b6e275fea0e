/*
 * Checks the byte estimate against sizes added up by hand, both for lists walked whole and for one
 * cut short.
 */
import { expect, test } from "vitest";
import { operatorListBytes } from "./operatorLists";

test("estimates drawing lists, long ones by their beginning", () => {
  const path = [91, [new Float32Array(100)], new Float32Array(4)];
  // Per path: its operation, three members, one nested member and both arrays.
  const pathBytes = 4 + 3 * 8 + 8 + 400 + 16;
  expect(operatorListBytes({ fnArray: [91, 10], argsArray: [path, null] })).toBe(pathBytes + 4);
  expect(operatorListBytes({ fnArray: [10, 11] })).toBe(8);

  const many = { fnArray: new Array(100_000).fill(91), argsArray: new Array(100_000).fill(path) };
  // Each path takes five visits, so the walk stops after 200 paths and their average stands for
  // all 100,000.
  const estimate = operatorListBytes(many, 1000);
  expect(Math.abs(estimate / (pathBytes * 100_000) - 1)).toBeLessThan(0.01);
});

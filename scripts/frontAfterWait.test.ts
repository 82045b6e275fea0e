import { expect, test } from "vitest";
import { allAsksAfterWait, asksAfterWait } from "./frontAfterWait.mjs";

test.each([
  ["async () => { await read(); frontDrawing(); }", [1]],
  ["async () => { const drawing = frontDrawing();\nawait read();\nreturn op('Turn', turn); }", [3]],
  ["async () => { await read(); if (frontDrawing() !== drawing) return; }", []],
  ["async () => { await read(); return op('Turn', turn, { of: drawing }); }", []],
  ["() => op('Turn', async () => { await read(); frontDrawing(); })", []],
  ["async (turn: Turn) => { await read(); frontDrawing(); }", []],
  ["async () => { if (isOff) { await read(); return; } frontDrawing(); }", []],
  ["async () => { for (const page of pages) {\nsess().read(page);\nawait pause(); } }", [2]],
  ["() => void setTimeout(() => callEngine('Turn', turn))", [1]],
])("%s", (code, lines) => expect(asksAfterWait(code, "ts")).toEqual(lines));

/**
 * By then another drawing may be in front: it is told at the beginning, and `engineFor`, `op` and `workOn` keep to it. These were
 * looked at one by one: they run inside a turn that isn't seen from there, check their drawing, or mean whatever is in front.
 * There may only be fewer.
 */
const KNOWN: { readonly [file: string]: number } = {};

test("nobody asks after a wait which drawing is in front", () => {
  const late = Object.entries(allAsksAfterWait()).filter(([file, lines]) => lines.length > (KNOWN[file] ?? 0));
  expect(late).toEqual([]);
});

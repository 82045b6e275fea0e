/*
 * Checks that a nested order becomes a flat list, without repeats or unknown ids and with
 * unordered layers last.
 */
import { expect, test } from "vitest";
import { pdfLayerList } from "./pdfLayerList";

test("layers are listed in the order of the file, under their groups", () => {
  const groups = new Map(["a", "b", "c", "d"].map((id) => [id, { name: ` ${id} `, visible: id !== "b" }]));
  const order = ["a", ["b", "a"], { name: " ", order: ["c", "unknown"] }];
  expect(pdfLayerList(groups, order)).toEqual([
    { id: "a", name: "a", visible: true },
    { id: "b", name: "b", visible: false, depth: 1, parent: "a" },
    { id: "label:1", name: "Group", visible: true, group: true },
    { id: "c", name: "c", visible: true, depth: 1, parent: "label:1" },
    { id: "d", name: "d", visible: true },
  ]);
  // Forty wrappings exceed the depth limit of 32, so "a" isn't reached there and is listed at the
  // top level instead.
  let deep: unknown[] = ["a"];
  for (let depth = 0; depth < 40; depth++) deep = [deep];
  expect(pdfLayerList(groups, deep)[0]).toEqual({ id: "a", name: "a", visible: true });
});

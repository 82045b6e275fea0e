/*
 * Checks the words for an error, a thrown string, and a full disk whose error has an empty
 * message.
 */
import { expect, test } from "vitest";
import { messageOf } from "./messageOf";

test("everything that is thrown has words, also a full disk, of which browsers say nothing", () => {
  const full = new DOMException("", "QuotaExceededError");
  expect([new Error("No such page"), "late", full].map(messageOf)).toEqual([
    "No such page",
    "late",
    "the browser has no room left to keep it",
  ]);
});

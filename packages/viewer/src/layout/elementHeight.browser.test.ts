/*
 * Checks the probed height against a real element: the reported height is laid out as asked, while
 * one percent more falls short.
 */
import { expect, test } from "vitest";
import { maxElementHeight } from "./elementHeight";

test("finds the tallest element that this browser lays out", () => {
  const height = maxElementHeight(document);
  const element = document.body.appendChild(document.createElement("div"));
  element.style.height = `${height}px`;
  expect(element.getBoundingClientRect().height).toBeCloseTo(height, 0);
  element.style.height = `${height * 1.01}px`;
  expect(element.getBoundingClientRect().height).toBeLessThan(height * 1.005);
  element.remove();
  // The probe's own element carries `visibility` in its style, so finding none shows that it was
  // removed.
  expect(document.body.querySelector("[style*='visibility']")).toBeNull();
  expect(maxElementHeight(null)).toBe(15_000_000);
});

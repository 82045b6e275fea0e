import type { KeyboardEvent } from "react";

type Direction = "across" | "down" | "both";

const STEPS: { readonly [key: string]: { readonly step: -1 | 1; readonly direction: Direction } } = {
  ArrowLeft: { step: -1, direction: "across" },
  ArrowRight: { step: 1, direction: "across" },
  ArrowUp: { step: -1, direction: "down" },
  ArrowDown: { step: 1, direction: "down" },
};

/** The place that a key goes to from place `at` of `count`, round the ends; null for other keys. */
export function placeAfterKey(key: string, at: number, count: number, direction: Direction): number | null {
  if (count === 0) return null;
  if (key === "Home") return 0;
  if (key === "End") return count - 1;
  const move = Object.hasOwn(STEPS, key) ? STEPS[key]! : null;
  if (!move || (direction !== "both" && move.direction !== direction)) return null;
  if (at < 0) return move.step > 0 ? 0 : count - 1;
  return (at + move.step + count) % count;
}

/** Moves the focus among the items and tells where it went. Keys with Ctrl, Alt or the command key are others'. */
export function moveFocus<Item extends HTMLElement>(
  event: KeyboardEvent,
  items: readonly Item[],
  direction: Direction,
): Item | null {
  if (event.ctrlKey || event.altKey || event.metaKey || event.defaultPrevented) return null;
  const at = items.indexOf(document.activeElement as Item);
  const next = placeAfterKey(event.key, at, items.length, direction);
  if (next === null) return null;
  event.preventDefault();
  event.stopPropagation();
  const item = items[next]!;
  item.focus();
  return item;
}

import type { FocusEvent, KeyboardEvent } from "react";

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

const BUTTON = "button:not([role='tab'], [role='radio'], [role='option'], [role^='menuitem'])";

/** The buttons of a bar that are shown and work. Fields, tabs and choices in it keep their own keys and tab stops. */
function barButtons(bar: HTMLElement): HTMLButtonElement[] {
  const layer = bar.closest("[popover]");
  return [...bar.querySelectorAll<HTMLButtonElement>(BUTTON)].filter(
    (button) => !button.disabled && button.checkVisibility() && button.closest("[popover]") === layer,
  );
}

/**
 * One tab stop for all buttons of a bar. While the focus is on one of them the others leave the tab order, so the
 * next Tab goes past the bar; a button that comes, goes or hides meanwhile needs no care.
 */
export const barKeys = {
  onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    const buttons = barButtons(event.currentTarget);
    if (buttons.some((button) => button === event.target)) moveFocus(event, buttons, "across");
  },
  onFocus({ currentTarget, target }: FocusEvent<HTMLElement>): void {
    const buttons = barButtons(currentTarget);
    if (!buttons.some((button) => button === target)) return;
    for (const button of buttons) button.tabIndex = button === target ? 0 : -1;
  },
  onBlur({ currentTarget }: FocusEvent<HTMLElement>): void {
    for (const button of currentTarget.querySelectorAll<HTMLButtonElement>(BUTTON)) button.removeAttribute("tabindex");
  },
};

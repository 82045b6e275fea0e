/*
 * Gives one item of each group tabindex 0 and the others -1, and lets keys move the focus between
 * them. Changes in the document ask for an update of all groups on the next frame, while a new
 * focus updates its own group at once. A key only moves the focus; the tab stop then follows
 * through the focus listener.
 */
import { placeAfterKey } from "../arrowKeys";
import { oncePerFrame } from "./frameUpdates";

const GROUP = '[role="toolbar"], [role="tablist"]';
/** Choices, menus and what opens over the page keep their own keys and tab stops. */
const OTHERS = '[role="radiogroup"], [role="menu"], [role="listbox"], [role="dialog"], dialog, [popover]';
const ITEM = "button, [role='tab']";

/** The item of each group that had the focus last. */
const remembered = new WeakMap<Element, HTMLElement>();

/** Makes each toolbar and tab list one tab stop with arrow keys inside. Gives the function that ends it. */
export function installRovingTabIndex(): () => void {
  const updates = oncePerFrame(() => {
    for (const group of document.querySelectorAll<HTMLElement>(GROUP)) updateGroup(group);
  });
  const changes = new MutationObserver(updates.ask);
  // The attribute tabindex is not among those watched, so what updateGroup writes does not set off
  // another update.
  changes.observe(document.body, {
    childList: true,
    subtree: true,
    attributeFilter: ["disabled", "aria-disabled", "aria-selected", "hidden", "role"],
  });
  const onFocus = ({ target }: FocusEvent) => {
    const place = itemPlace(target);
    if (!place) return;
    remembered.set(place.group, place.item);
    updateGroup(place.group);
  };
  // Lists of tabs move the focus themselves, so this comes after them.
  document.addEventListener("focusin", onFocus);
  document.addEventListener("keydown", moveByKey);
  // The observer tells of later changes alone, so groups that are already there need this first
  // request.
  updates.ask();
  return () => {
    updates.stop();
    changes.disconnect();
    document.removeEventListener("focusin", onFocus);
    document.removeEventListener("keydown", moveByKey);
  };
}

function itemPlace(target: EventTarget | null): { readonly group: HTMLElement; readonly item: HTMLElement } | null {
  const item = target instanceof Element ? target.closest<HTMLElement>(ITEM) : null;
  // The search starts above the item and stops at the nearest container of either sort: a button
  // in a menu inside a toolbar finds the menu, and so belongs to no group.
  const group = item?.parentElement?.closest<HTMLElement>(`${GROUP}, ${OTHERS}`);
  return item && group?.matches(GROUP) && !group.matches(OTHERS) ? { group, item } : null;
}

function itemsOf(group: HTMLElement): HTMLElement[] {
  // Items of a group nested in this one are left to that group.
  return [...group.querySelectorAll<HTMLElement>(ITEM)].filter((item) => itemPlace(item)?.group === group);
}

function isUsable(item: HTMLElement): boolean {
  return !item.matches(":disabled, [aria-disabled='true']") && item.checkVisibility({ visibilityProperty: true });
}

function updateGroup(group: HTMLElement): void {
  const items = itemsOf(group);
  const usable = items.filter(isUsable);
  const last = remembered.get(group);
  const tabStop =
    (last && usable.includes(last) ? last : null) ?? usable.find((item) => item.ariaSelected === "true") ?? usable[0];
  // With nothing usable the old tab stops stay as they are.
  if (!tabStop) return;
  for (const item of items) {
    const tabIndex = item === tabStop ? "0" : "-1";
    if (item.getAttribute("tabindex") !== tabIndex) item.setAttribute("tabindex", tabIndex);
  }
}

function moveByKey(event: KeyboardEvent): void {
  // Keys that another listener has dealt with, and shortcuts, are left alone.
  if (event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey) return;
  const place = itemPlace(event.target);
  if (!place) return;
  const usable = itemsOf(place.group).filter(isUsable);
  const direction = place.group.ariaOrientation === "vertical" ? "down" : "across";
  const next = placeAfterKey(event.key, usable.indexOf(place.item), usable.length, direction);
  // Null leaves the key to the browser and to other listeners.
  if (next === null) return;
  event.preventDefault();
  event.stopPropagation();
  usable[next]!.focus();
}

import type { Drawing } from "../drawing/drawing";

/** What the tab bar shows of a drawing. */
export interface DrawingTab {
  readonly id: string;
  readonly name: string;
  /** A copy that follows the drawing's count of changes. */
  readonly dirty: boolean;
  readonly drawing: Drawing;
}

export interface TabList {
  /** In the order of the bar. */
  readonly tabs: readonly DrawingTab[];
  readonly active: string | null;
}

export const MAX_TABS = 12;

/** Puts the tab right after the active one and makes it active; a full list stays as it is. */
export function insertTab(list: TabList, tab: DrawingTab): TabList {
  if (list.tabs.length >= MAX_TABS) return list;
  const active = list.tabs.findIndex(({ id }) => id === list.active);
  return { tabs: list.tabs.toSpliced(active < 0 ? list.tabs.length : active + 1, 0, tab), active: tab.id };
}

/** The neighbour of a removed active tab becomes active: the one after it, else the one before. */
export function removeTab(list: TabList, id: string): TabList {
  const index = list.tabs.findIndex((tab) => tab.id === id);
  if (index < 0) return list;
  const tabs = list.tabs.toSpliced(index, 1);
  if (list.active !== id) return { tabs, active: list.active };
  return { tabs, active: (tabs[index] ?? tabs[index - 1])?.id ?? null };
}

export function moveTab(list: TabList, from: number, to: number): TabList {
  const tab = list.tabs[from];
  if (from === to || !tab) return list;
  // A place before the first would count from the end.
  return { ...list, tabs: list.tabs.toSpliced(from, 1).toSpliced(Math.max(0, to), 0, tab) };
}

/** The id of the tab so many places from the active one, going round at both ends. */
export function neighbourTab({ tabs, active }: TabList, steps: number): string | null {
  if (tabs.length === 0) return null;
  const start = Math.max(
    0,
    tabs.findIndex(({ id }) => id === active),
  );
  const index = (start + steps) % tabs.length;
  return tabs.at(index)?.id ?? null;
}

/** The names that the bar shows, by tab id: the second drawing of one name has " (2)" behind it. */
export function tabDisplayNames(tabs: readonly Pick<DrawingTab, "id" | "name">[]): Map<string, string> {
  const counts = new Map<string, number>();
  return new Map(
    tabs.map(({ id, name }) => {
      const count = (counts.get(name) ?? 0) + 1;
      counts.set(name, count);
      return [id, count === 1 ? name : `${name} (${count})`];
    }),
  );
}

export interface FittingTabs {
  readonly shown: readonly DrawingTab[];
  readonly hidden: readonly DrawingTab[];
}

/** The active tab is always shown, in the place of the last one if need be. */
export function tabsThatFit({ tabs, active }: TabList, availableWidth: number, tabWidth: number): FittingTabs {
  const room = Math.max(1, Math.floor(availableWidth / Math.max(1, tabWidth)));
  if (tabs.length <= room) return { shown: tabs, hidden: [] };
  const activeTab = tabs.slice(room).find(({ id }) => id === active);
  const shown = activeTab ? [...tabs.slice(0, room - 1), activeTab] : tabs.slice(0, room);
  return { shown, hidden: tabs.filter((tab) => !shown.includes(tab)) };
}

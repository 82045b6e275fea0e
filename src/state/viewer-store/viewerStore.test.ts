/*
 * Exercises the functions on lists of tabs, and the reading and searching of the viewer's
 * settings. Tab lists are written as short strings in which a star follows the active tab: `list`
 * makes a TabList of such a string and `written` turns a result back into one, so a case is a
 * single line of input and expected text. The settings test sets up its storage before it reads
 * anything, as the first read must already find that storage, and find it empty.
 */
import { fakeStorage } from "@app/model/testStorage";
import { expect, test } from "vitest";
import {
  type DrawingTab,
  insertTab,
  moveTab,
  neighbourTab,
  removeTab,
  type TabList,
  tabDisplayNames,
  tabsThatFit,
} from "./tabList";
import { DEFAULT_VIEWER_SETTINGS, readViewerSettings, searchSettings } from "./viewerSettings";

const tab = (id: string) => ({ id, name: id }) as DrawingTab;

/** "ab*c": three tabs, of which b is active. */
function list(text: string): TabList {
  // In "ab*c" the star is at 2, so the active tab is at 1, which is b. Without a star this comes
  // to -2, where a string has nothing, and `active` becomes null.
  const active = text.indexOf("*") - 1;
  return { tabs: [...text.replace("*", "")].map(tab), active: text[active] ?? null };
}
/**
 * No star appears when the active tab is not among `tabs`, which the test of hidden tabs uses.
 */
const written = ({ tabs, active }: TabList) => tabs.map(({ id }) => (id === active ? `${id}*` : id)).join("");

// The target index of a move counts places in the finished list: a moved from 0 to 2 in abcd gives
// bcad. Indexes outside the list are held to its ends, so 9 puts b last and -1 puts c first.
test.each<[string, TabList, string]>([
  ["a new tab stands beside the active one", insertTab(list("a*b"), tab("x")), "ax*b"],
  ["or at the end without an active one", insertTab(list("ab"), tab("x")), "abx*"],
  ["a full list takes none", insertTab(list("abcdefghijkl*"), tab("x")), "abcdefghijkl*"],
  ["the next one follows a closed active tab", removeTab(list("ab*c"), "b"), "ac*"],
  ["or the one before the last", removeTab(list("abc*"), "c"), "ab*"],
  ["closing another keeps it", removeTab(list("ab*c"), "a"), "b*c"],
  ["closing the only one", removeTab(list("a*"), "a"), ""],
  ["closing one that isn't there", removeTab(list("a*b"), "x"), "a*b"],
  ["moving to the right", moveTab(list("a*bcd"), 0, 2), "bca*d"],
  ["moving past the end", moveTab(list("a*bcd"), 1, 9), "a*cdb"],
  ["moving before the start", moveTab(list("a*bcd"), 2, -1), "ca*bd"],
  ["moving what isn't there", moveTab(list("a*b"), 5, 0), "a*b"],
])("%s", (_, result, expected) => {
  expect(written(result)).toBe(expected);
});

test("the neighbour goes round at both ends", () => {
  // Seven steps back from b in abc end at -6, which goes round to 0 and so to a. Without an active
  // tab the steps count from the first, so one step gives b.
  const from = (text: string, steps: number) => neighbourTab(list(text), steps);
  expect([from("a*bc", -1), from("abc*", 1), from("abc", 1), from("ab*c", -7), from("", 1)]).toEqual([
    ...["c", "a", "b", "a", null],
  ]);
});

test("drawings of one name are counted, case told apart", () => {
  const names = ["Plan", "plan", "Plan", "Plan"].map((name, index) => ({ id: `${index}`, name }));
  expect([...tabDisplayNames(names).values()]).toEqual(["Plan", "plan", "Plan (2)", "Plan (3)"]);
});

test.each([
  ["abcdef*gh", 300, "abf*", "cdegh"],
  ["ab*cdefgh", 399, "ab*c", "defgh"],
  ["ab*c", 300, "ab*c", ""],
  ["ab*", 10, "b*", "a"],
])("%s in %i pixels shows %s", (text, width, shown, hidden) => {
  const { active } = list(text);
  // Tabs are 100 pixels wide here, so 399 pixels hold three. An active tab that would be hidden
  // takes the last shown place, as f does after a and b, and one tab stays even in 10 pixels.
  const fitting = tabsThatFit(list(text), width, 100);
  expect([fitting.shown, fitting.hidden].map((tabs) => written({ tabs, active }))).toEqual([shown, hidden]);
});

test("stored settings count where they are of the right type", () => {
  const kept = fakeStorage();
  expect(readViewerSettings()).toEqual(DEFAULT_VIEWER_SETTINGS);
  const read = (text: string) => kept.set("quorvel-markup.viewer-settings", text) && readViewerSettings();
  // The string is of the wrong type for its setting, `toString` is a name that objects inherit,
  // and `other` is no setting: none of the three may reach the result.
  const stored = { showLinks: "yes", selectText: false, toString: true, other: true };
  expect(read(JSON.stringify(stored))).toEqual({ ...DEFAULT_VIEWER_SETTINGS, selectText: false });
  for (const text of ["{", "[]", "7"]) expect(read(text)).toEqual(DEFAULT_VIEWER_SETTINGS);
});

test("settings are found by all words of a query", () => {
  expect(searchSettings(" Links  ask ").map(({ key }) => key)).toEqual(["confirmWebLinks"]);
  expect(searchSettings("")).toHaveLength(11);
});

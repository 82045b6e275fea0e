/*
 * Checks how the command search ranks and groups rows, turns menus into rows and remembers picks.
 * The functions are called directly on handmade rows and nothing is rendered. Only the last test
 * needs storage, and it sets up a fake one for itself.
 */
import { fakeStorage } from "@app/model/testStorage";
import { expect, test } from "vitest";
import { recentCommands, rememberCommand } from "./CommandSearchDialog";
import { type CommandSearchRow, groupSearchRows, rankSearchRows, rowKey } from "./searchRows";
import { menuSearchRows } from "./useSearchRows";

/**
 * `more` is spread last, so it can replace any default.
 */
const row = (label: string, path = "View", more: Partial<CommandSearchRow> = {}): CommandSearchRow => ({
  ...{ label, path, run() {} },
  ...more,
});

/**
 * "Zoom in" stands here twice, once disabled and once working, yet the results below name it once.
 * The setting matches "zoom" only through its keyword "zoomed".
 */
const rows = [
  row("Fit page", "View", { disabled: true }),
  row("Marquee zoom", "View"),
  row("Zoom out"),
  row("Zoom in", "View", { disabled: true }),
  row("Zoom in", "View"),
  row("Combine files", "Document tools"),
  row("Note text on the sheet", "Settings > General", { kind: "setting", keywords: ["zoomed"] }),
  row("Cloud", "Tools", { kind: "tool" }),
  row("Close drawing", "File"),
  row("Line", "Tools", { kind: "tool" }),
  row("Length", "Tools", { kind: "tool" }),
];
const labels = (found: readonly CommandSearchRow[]) => found.map(({ label }) => label);

// The order of the words doesn't matter ("in zoom"), paths count too ("view fit"), and disabled
// rows are still found. "merge" finds a row that doesn't contain the word, and a question can
// match by its meaning words alone.
test.each([
  ["zoom", ["Zoom out", "Zoom in", "Marquee zoom", "Note text on the sheet"]],
  ["ZOOM I", ["Zoom in"]],
  ["in zoom", ["Zoom in"]],
  ["merge", ["Combine files"]],
  ["document", ["Combine files"]],
  ["view fit", ["Fit page"]],
  ["how do I merge the plans", []],
  ["how do I merge my PDF", ["Combine files"]],
  ["the plan", []],
  ["draw", ["Line"]],
  ["how wide is this window", ["Length"]],
  ["close drawing", ["Close drawing"]],
  [" - ", []],
  ["xyz", []],
])("%s finds %j", (query, expected) => {
  expect(labels(rankSearchRows(rows, query))).toEqual(expected);
});

test.each([
  ["create pdf", "Create PDF"],
  ["cloud", "Cloud"],
  ["Cloud+ ", "Cloud+"],
])("the whole name %s comes before all that begin so, whatever was used lately", (query, first) => {
  const names = ["Create PDF portfolio", "Create PDF", "Cloud", "Cloud+"].map((label) => row(label));
  // Both orders are tried, so that a row can't come first merely because it was given first.
  for (const found of [names, names.toReversed()]) {
    expect(labels(rankSearchRows(found, query))[0]).toBe(first);
    for (const recent of names) {
      expect(labels(groupSearchRows(found, query, [rowKey(recent)], [])[0]!.rows)[0]).toBe(first);
    }
  }
});

test("groups come in their order, and what was used lately first", () => {
  // The first key belongs to no row and has to drop out. The key of Cloud is made without its kind
  // and still finds the tool, so the kind is no part of a key.
  const recent = ["Gone > Gone", rowKey(row("Marquee zoom")), rowKey(row("Cloud", "Tools"))];
  const shown = (query: string, text: readonly CommandSearchRow[] = []) =>
    groupSearchRows(rows, query, recent, text).map(({ title, rows }) => `${title}: ${labels(rows)}`);
  expect(shown("")).toEqual(["Recent: Marquee zoom,Cloud"]);
  // Marquee zoom moves from the commands to the recent group and isn't repeated. Cloud is recent
  // too, but doesn't match.
  expect(shown("zoom", [row("door 7", "Page 2")])).toEqual([
    ...["Recent: Marquee zoom", "Commands: Zoom out,Zoom in"],
    ...["Settings: Note text on the sheet", "In the drawing: door 7"],
  ]);
});

test("a tool's whole name comes before commands, whatever was used lately", () => {
  const [tool, panel] = [
    row("Note", "Tools", { kind: "tool" }),
    row("Comments panel", "Side panel", { keywords: ["note"] }),
  ];
  const recent = [rowKey(panel)];
  expect(groupSearchRows([panel, tool], "note", recent, []).map(({ title }) => title)).toEqual(["Tools", "Recent"]);
  // With both rows recent they share one group, and the whole name still wins over the newer pick.
  expect(labels(groupSearchRows([panel, tool], "note", [...recent, rowKey(tool)], [])[0]!.rows)).toEqual([
    "Note",
    "Comments panel",
  ]);
});

test("menu entries say where they are and why they can't be used", () => {
  const run = () => {};
  const off = { disabled: true, why: "Select a markup first", run };
  const menus = [
    {
      label: "&Edit",
      items: [
        { id: "copy", label: "&Copy", ...off },
        "separator" as const,
        { id: "commandSearch", label: "&Find a command...", run },
        { id: "layout", label: "Page &layout", submenu: [{ id: "single", label: "&Single...", run }] },
      ],
    },
  ];
  // The separator and the search's own entry are left out, "&" and "..." are removed, and a
  // submenu adds its name to the path.
  expect(menuSearchRows(menus).map(({ label, path, why }) => `${path} > ${label}: ${why}`)).toEqual([
    "Edit > Copy: Select a markup first",
    "Edit > Page layout > Single: undefined",
  ]);
});

test("the last five picks are kept, and junk is not", () => {
  const kept = fakeStorage();
  // Seven picks leave five: "b" moves up when picked again instead of standing twice, and "a"
  // falls off the end.
  for (const key of "abcdebf") rememberCommand(key);
  expect(recentCommands()).toEqual([..."fbedc"]);
  // Text that can't be parsed, an object instead of a list, and a list with a number and a key of
  // 201 characters, one over the limit.
  for (const junk of ["{", "{}", `[1, "${"x".repeat(201)}"]`]) {
    kept.set("quorvel-markup.command-recent.v1", junk);
    expect(recentCommands()).toEqual([]);
  }
});

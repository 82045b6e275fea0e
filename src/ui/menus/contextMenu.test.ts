/*
 * Checks which rows the menu over the sheet offers for each kind of target, which of them are
 * disabled, and where the menu is placed. `written` turns rows into one line of text, so that a
 * case can state labels, order, separators and disabled rows in a single string. The placement
 * cases give plain numbers for the pointer and the area to keep clear, and share one menu size,
 * window size and margin.
 */
import type { MenuTarget } from "@app/state/viewer-store/viewerState";
import { expect, test } from "vitest";
import { type ContextMenuRow, contextMenuItems, placeMenu, stampStatusMenuItems } from "./contextMenuModel";

/** "Copy, (Delete) | Back": disabled rows stand in brackets. */
function written(rows: readonly ContextMenuRow[]): string {
  // Only a separator with a row on both sides becomes " | ". One at the start or end, or two in a
  // row, leaves a stray comma in the text, so a case would fail on it.
  const names = rows.map((row) => (row === "separator" ? "|" : row.disabled ? `(${row.label})` : row.label));
  return names.join(", ").replaceAll(", |, ", " | ");
}

/**
 * Cases override just the fields they are about, so a changed default here shifts several expected
 * strings.
 */
const one: MenuTarget = {
  ...{ kind: "markup", count: 1, locked: false, canGroup: false, canUngroup: false, canPaste: true, mayEdit: true },
};

// In "two groups" the stamp status is given on purpose with a count of 2: its row must stay away,
// since it is offered for a single markup only.
test.each<[string, MenuTarget, string]>([
  [
    "two groups",
    { ...one, count: 2, canGroup: true, stampStatus: "Approved" },
    "(Comment), Style, Zoom to | Copy, Paste, Duplicate, (Add link), Group, Lock, (Rename), Rotate right, Rotate left, Save to tool chest | Delete",
  ],
  [
    "a locked stamp",
    { ...one, locked: true, stampStatus: "Draft" },
    "Comment, Style, Zoom to | Copy, Paste, (Duplicate), (Add link), Unlock, (Rename), (Rotate right), (Rotate left), Save to tool chest | (Stamp status) | (Delete)",
  ],
  [
    "a locked markup and another",
    { ...one, count: 2, locked: true, partlyLocked: true },
    "(Comment), Style, Zoom to | Copy, Paste, (Duplicate), (Add link), Lock, (Rename), (Rotate right), (Rotate left), Save to tool chest | (Delete)",
  ],
  ["somebody else's group", { ...one, mayEdit: false, canUngroup: true }, "Comment, Zoom to | Paste, Ungroup"],
  ["two fields", { kind: "field", count: 2 }, "(Properties), Duplicate | Delete"],
  ["a web link of the file", { kind: "link", editable: false, web: true }, "Open link, Copy address"],
  ["a page link", { kind: "link", editable: true, web: false }, "Go to page | Edit link, Remove link"],
])("the menu of %s", (_, target, expected) => {
  expect(written(contextMenuItems(target))).toBe(expected);
});

test("locked pages keep their tools", () => {
  // `canPaste` is true so that "Paste here" stays enabled and the filter leaves just the rows that
  // `pagesOff` disables.
  const off = contextMenuItems({ kind: "page", canPaste: true, pagesOff: true }).filter(
    (row) => row !== "separator" && row.disabled,
  );
  expect(written(off)).toBe("(Rotate page left), (Rotate page right), (One long page), (Delete page)");
});

test("a stamp's statuses, with its own", () => {
  const names = (current: string) => written(stampStatusMenuItems(current, false)).replaceAll("Status: ", "");
  expect(names("Rejected")).toBe("Approved, Reviewed, (Rejected), Revised, Received, For comment | Back");
  // "Draft" isn't among the fixed statuses, so it is added as the last one, and is disabled as the
  // current one.
  expect(names("Draft")).toBe("Approved, Reviewed, Rejected, Revised, Received, For comment, (Draft) | Back");
});

// The menu is 200 by 300 in a window of 800 by 600 with a margin of 4, so its right and bottom
// limits are 796 and 596. At the right edge 700 + 4 + 200 passes 796, which gives 700 - 200 - 4 =
// 496.
test.each([
  ["beside the pointer", [100, 100], null, [104, 104]],
  ["on its left at the right edge", [700, 100], null, [496, 104]],
  ["higher up at the bottom", [100, 500], null, [104, 296]],
  ["under the text", [100, 100], [90, 90, 300, 30], [104, 124]],
  ["over it where there is no room below", [100, 400], [90, 350, 300, 100], [104, 46]],
  ["beside it where there is none above either", [100, 200], [90, 100, 300, 300], [394, 204]],
  ["over it if there is no other place", [100, 200], [10, 100, 780, 300], [104, 204]],
])("the menu opens %s", (_, [x, y], clear, [left, top]) => {
  const area = clear && { x: clear[0]!, y: clear[1]!, width: clear[2]!, height: clear[3]! };
  const place = placeMenu({ x: x!, y: y! }, { width: 200, height: 300 }, { width: 800, height: 600 }, 4, area);
  expect(place).toEqual({ x: left, y: top });
});

/*
 * Checks the strings that bookmark rows, renames and delete questions are made of, calling plain
 * functions with no page or store set up. The outline items come from a helper that lays a patch
 * over a fresh item, so a case spells out just the fields it depends on.
 */
import { makeOutlineItem, type OutlineItem } from "@quorvel/editing/pages/navigation/outlines/outlineItem";
import { expect, test } from "vitest";
import { deleteQuestion, newTitle, targetText } from "./bookmarkTexts";

const item = (title: string, patch: Partial<OutlineItem> = {}): OutlineItem => ({
  ...makeOutlineItem(title, null),
  ...patch,
});

// Page numbers count from 0: page 1 picks the second label, "A-2", while page 4 of another file
// has no label here and reads "5".
test.each<[Partial<OutlineItem>, string, string?]>([
  [{ dest: { page: 1, left: null, top: null, zoom: null, fit: "Fit" } }, "A-2"],
  [{ remote: { file: "roof.pdf", page: 4 } }, "5", "Opens roof.pdf, page 5"],
  [{ remote: { file: "roof.pdf", page: null } }, "file", "Opens roof.pdf"],
  [{ uri: "https://example.org" }, "link"],
  [{}, "no page"],
])("a bookmark tells where it leads: %o", (patch, text, help) => {
  const target = targetText(item("x", patch), ["A-1", "A-2"]);
  expect([target.text, target.help]).toEqual([text, help]);
});

test("titles are folded to one line, and blank ones change nothing", () => {
  expect([newTitle("  a   b ", "a"), newTitle("  ", "a"), newTitle(" a", "a")]).toEqual(["a b", null, null]);
});

test("the question counts what lies inside, once", () => {
  const roof = item("Roof", { children: [item("Drains"), item("")] });
  expect(deleteQuestion([item("")])).toBe("Delete Untitled?");
  expect(deleteQuestion([roof])).toBe("Delete Roof and the 2 inside it?");
  // Drains is chosen itself and also lies inside Roof, yet its id counts once: Roof, Drains, the
  // untitled one and Walls make 4.
  expect(deleteQuestion([roof, roof.children[0]!, item("Walls")])).toBe("Delete 4 bookmarks?");
});

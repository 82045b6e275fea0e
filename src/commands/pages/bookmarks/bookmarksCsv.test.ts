/*
 * Compares a whole exported table, so the order of columns, the wording of actions and the quoting
 * are all held fixed.
 */
import { makeOutlineItem } from "@quorvel/editing/pages/navigation/outlines/outlineItem";
import { expect, test } from "vitest";
import { bookmarksCsv } from "./bookmarksCsv";

test("bookmarks as a table: every one after the one it lies in", () => {
  const dest = { page: 2, left: null, top: null, zoom: null, fit: "Fit" } as const;
  // Has both another action and a remote file; the file decides. Its title gets an apostrophe, as
  // a formula follows the blank.
  const file = { ...makeOutlineItem(" =1+1", null), otherAction: true, remote: { file: "roof.pdf", page: 0 } };
  const link = { ...makeOutlineItem("Town, hall", null), uri: "https://example.org/" };
  const print = { ...makeOutlineItem("Print", null), otherAction: true, actionKind: "Named" };
  const plan = { ...makeOutlineItem("Plan\nnorth", dest), children: [file, link] };
  // The last, empty entry comes from the closing line break.
  expect(bookmarksCsv([plan, print, makeOutlineItem("", null)]).split("\r\n")).toEqual([
    "Title,Page,Level,Action,File,Destination",
    "Plan north,3,1,Go to page,,Fit",
    "' =1+1,1,2,Open file,roof.pdf,",
    '"Town, hall",,2,Open link,,https://example.org/',
    "Print,,1,Action (Named),,",
    ",,1,None,,",
    "",
  ]);
});

import type { SetPage } from "@app/model/drawing-set/set-file/setFile";
import { expect, test } from "vitest";
import { issuesInSet } from "./issuesInSet";

// In the first case "A-101", "Plan" and "rev" are shared from the front and dropped, which leaves
// P03 and P04.
test.each([
  ["revisions", ["A-101 Plan rev P03.pdf", "A-101 Plan rev P04.pdf"], ["P03", "P04"]],
  ["a name that goes on", ["A-101.pdf", "A-101 old.pdf"], ["A-101", "A-101 old"]],
  ["nothing to tell by", ["A-101.pdf", "A-101.pdf"], ["", ""]],
  ["folders", ["March/A-101.pdf", "May/A-101.pdf"], ["March/", "May/"]],
])("sheets of the same name are told apart: %s", (_, paths, expected) => {
  const sheet = (setPage: number, entry: number, name: string): SetPage => ({
    ...{ setPage, entry, name, page: 1, number: "A-101", missing: false },
  });
  const entries = paths.map((path) => ({ path }));
  const issues = issuesInSet([sheet(1, 0, "Plan"), sheet(2, 1, "Plan"), sheet(3, 1, "Section")], entries);
  // Sheets 1 and 2 share number and name across two files. Sheet 3, "Section", is in one file
  // only, so the map must hold no entry for it.
  expect([...issues]).toEqual(expected.map((issue, index) => [index + 1, issue]));
});

import { expect, test } from "vitest";
import { deletedText, renamedText, usesText } from "./destinationChanges";
import { exactFileSize, pageSizeText } from "./propertyTexts";

test("sizes", () => {
  const pages = [
    [595.28, 841.89],
    [842, 595],
    [612, 792],
  ] as const;
  expect(pages.map(([width, height]) => pageSizeText({ width, height }))).toEqual([
    "210 x 297 mm (A4 portrait)",
    "297 x 210 mm (A4 landscape)",
    "216 x 279 mm",
  ]);
  const files = [1023, 1024, 1536, 2 * 1024 ** 2, 1_288_490_189, 3 * 1024 ** 4];
  expect(files.map(exactFileSize)).toEqual(["1023 B", "1.0 KB", "1.5 KB", "2.0 MB", "1.2 GB", "3072.0 GB"]);
});

test("what uses a destination, and what follows its new name", () => {
  const uses = [
    [0, 0],
    [1, 0],
    [2, 1],
  ] as const;
  expect(uses.map(([links, bookmarks]) => usesText({ uses: links, bookmarks }))).toEqual([
    "none",
    "1 link",
    "2 links, 1 bookmark",
  ]);
  expect(uses.map(([linksChanged, bookmarksChanged]) => renamedText({ linksChanged, bookmarksChanged }))).toEqual([
    "Renamed.",
    "Renamed. 1 link now uses the new name.",
    "Renamed. 2 links now use the new name. 1 bookmark follows.",
  ]);
  expect(deletedText({ linksOrphaned: 2 })).toBe("Deleted. 2 links no longer go anywhere.");
});

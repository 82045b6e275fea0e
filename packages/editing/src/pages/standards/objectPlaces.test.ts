/*
 * One small document with a shared font, a link and a layer shows which page and name each
 * reference is given.
 */
import { expect, test } from "vitest";
import { loadPdf } from "../frame/loadAndSavePdf";
import { testPage, testPdf } from "../testPdfs";
import { placedObjects } from "./objectPlaces";

test("objects are told by their sheet and their name", async () => {
  const document = await loadPdf(
    testPdf({
      3: testPage(),
      4: testPage("/Resources << /Font << /F 8 0 R >> >> /Annots [9 0 R]"),
      5: testPage("/Resources << /Font << /F 8 0 R >> >>"),
      8: "<< /Type /Font /Subtype /Type1 /BaseFont /ABCDEF+Arial >>",
      // A link leads to the first sheet, which doesn't make it one of that.
      9: "<< /Type /Annot /Subtype /Link /Rect [0 0 9 9] /Dest [3 0 R /Fit] >>",
      10: "<< /Type /OCG /Name (Furniture) >>",
    }),
  );
  // With one sheet name for three pages, the second falls back to "page 2". The font is on pages 2
  // and 3, and the first of them counts.
  const placed = placedObjects(document, ["sheet A-1"]);
  expect(placed(["8 0 R", "9 0 R /Link", "10 0 R", "3 0 R", "99 0 R", "page 2: no trim box"])).toEqual([
    "8 0 R (page 2, Arial)",
    "9 0 R /Link (page 2)",
    ...["10 0 R (Furniture)", "3 0 R (sheet A-1)", "99 0 R", "page 2: no trim box"],
  ]);
});

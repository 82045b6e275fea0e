/*
 * Checks that content, not the file's name, decides what may be shared, and that adding drawings
 * drops repeats but numbers namesakes.
 */
import { testPage, testPdf } from "@quorvel/editing/pages/testPdfs";
import { expect, test } from "vitest";
import { drawingOfFile, withAdded } from "./startingSession";

test("a session gets PDF drawings only, whatever a file is called", async () => {
  const read = (content: BlobPart) => drawingOfFile(new File([content], "plan.pdf")).read();
  await expect(read("hello")).rejects.toThrow("plan.pdf could not be read as a PDF.");
  const plan = testPdf({ 3: testPage() });
  expect(await read(plan as BlobPart)).toEqual(plan);
});

test("drawings of one name from two folders both come into a session, and each only once", () => {
  // Only the sizes tell these two apart: their sources are plan.pdf/4/0 and plan.pdf/9/0. Neither
  // is read, so plain text will do.
  const [east, west] = ["east", "west wing"].map((text) =>
    drawingOfFile(new File([text], "plan.pdf", { lastModified: 0 })),
  );
  const names = withAdded(withAdded([], [east!]), [west!, east!]).map(({ name }) => name);
  expect(names).toEqual(["plan.pdf", "plan (2).pdf"]);
});

/*
 * Checks that the text matrix in a measured square's appearance follows the page's /Rotate, by
 * writing the square into a one-page file built in memory and searching the stream's bytes.
 */
import { type MeasureSettings, makeScale } from "@quorvel/measure/scales/scale";
import { loadPdfAsIs, type PDFRawStream } from "@quorvel/pdf/library/pdfLibrary";
import { plainFile } from "@quorvel/pdf/security/testFiles";
import { expect, test } from "vitest";
import { createAnnotation } from "../../model/operations/createAndUpdate";
import { AppearanceWriter } from "./appearanceWriter";

// A name such as /Odd isn't a number and counts as 0, so it gets the unturned matrix, as 45 does.
test.each([
  ["90", "0 1 -1 0"],
  ["-90", "0 -1 1 0"],
  ["45", "1 0 0 1"],
  ["/Odd", "1 0 0 1"],
])("captions are upright on a page with /Rotate %s", async (rotate, matrix) => {
  // /Rotate stands on the parent node, so the page has it by inheritance alone.
  const file = plainFile(
    {
      1: "<< /Type /Catalog /Pages 2 0 R >>",
      2: `<< /Type /Pages /Kids [3 0 R] /Count 1 /Rotate ${rotate} >>`,
      3: "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 800 500] >>",
    },
    "/Root 1 0 R",
  );
  const document = await loadPdfAsIs(file);
  const settings = { scale: makeScale(1, "in", 1, "ft") } as MeasureSettings;
  const measure = { kind: "area" as const, label: "", settings };
  const box = { x1: 20, y1: 20, x2: 160, y2: 150 };
  const markup = createAnnotation("square", { page: 0, box, rotation: 0, measure });
  const appearance = await new AppearanceWriter(document, null).write(markup);
  // Readable without inflating only while the content stays below 512 characters.
  const stream = document.context.lookup(appearance!.stream) as PDFRawStream;
  expect(Buffer.from(stream.contents).toString("latin1")).toContain(`\n${matrix} `);
});

import type { PageRotation } from "@quorvel/core/geometry/geometry";
import { makePageGeometry } from "@quorvel/core/geometry/page";
import type { PageText } from "@quorvel/text/page-text/building/pageText";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import { expect, test, vi } from "vitest";
import { readSheetTitleBlock, titleBlockInText } from "./sheetTitleBlock";

/** Text that runs up a portrait page: a quarter turn makes it a landscape sheet, whose places are given from its top left. */
function upwards(...texts: readonly (readonly [text: string, x: number, y: number])[]): PageText {
  // Offsets run on through the joined text: DRAWING takes 0 to 7 and ELEVATIONS 7 to 17.
  let start = 0;
  const lines = texts.map(([text, left, top]) => {
    // Left and top swap places: ELEVATIONS at 850, 612 gets x 602 to 612 and y 850 to 910.
    const [x, y, end] = [top, left, start + text.length];
    const [low, high] = [x - 10, y + 6 * text.length];
    const quad = [
      { x, y },
      { x, y: high },
      { x: low, y: high },
      { x: low, y },
    ] as const;
    const line = { start, end, quad, angle: 90, paragraph: 0, flow: 0 };
    start = end;
    return line;
  });
  const text = texts.map(([line]) => line).join("");
  return { page: 0, text, quads: new Float64Array(), glyphs: new Int32Array(), lines, words: [] };
}

test.each<PageRotation>([90, 180, 0, 270])(
  "a title block is read upright on a sheet that is shown turned by %i",
  (rotation) => {
    const sheet = upwards(
      ["DRAWING", 800, 600],
      ["ELEVATIONS", 850, 612],
      ["SCALE", 800, 640],
      ["As indicated", 850, 640],
      ["DWG NO:", 900, 670],
      ["400-00", 900, 685],
    );
    const geometry = makePageGeometry(0, { x1: 0, y1: 0, x2: 700, y2: 1000 }, { rotation });
    // All letters run at 90 degrees, so the reading turn is 90 and the shown rotation has no say.
    expect(titleBlockInText(sheet, geometry)).toMatchObject({ number: "400-00", title: "ELEVATIONS" });
  },
);

test("a sheet's text is read once, and anew when the sheet is turned", async () => {
  // The same page object must come back each time, as the kept results are looked up by it.
  const [page, textRuns] = [{}, vi.fn(async () => [])];
  let geometry = makePageGeometry(0, { x1: 0, y1: 0, x2: 700, y2: 1000 });
  const document = { readPage: async () => page, geometry: () => geometry, textRuns } as unknown as PdfDocument;
  for (const _ of [1, 2]) expect(await readSheetTitleBlock(document, 0)).toMatchObject({ number: null });
  expect(textRuns).toHaveBeenCalledTimes(1);
  // Kept results are compared by the geometry's identity, so a new object is enough to make the
  // text be read again.
  geometry = { ...geometry, rotation: 90 };
  await readSheetTitleBlock(document, 0);
  expect(textRuns).toHaveBeenCalledTimes(2);
});

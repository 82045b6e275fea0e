import { expect, test } from "vitest";
import { loadRenderer } from "./renderer/loadRenderer";
import { testDrawing } from "./testDrawings";
import { TextFontMemory } from "./text-runs/textFontMemory";
import { textRuns } from "./textRuns";

test("gives each character of a real page its own place", async () => {
  const library = await loadRenderer();
  const task = library.getDocument({
    data: testDrawing(["BT /F1 20 Tf 20 30 Td (Will) Tj ET"]),
    standardFontDataUrl: "/standard_fonts/",
    fontExtraProperties: true,
    disableWorkerRendering: true,
  });
  const document = await task.promise;
  const textState = new TextFontMemory();
  const readPage = async (page: number) => (page < 0 ? null : document.getPage(page + 1));
  const [run, ...others] = await textRuns({ glyphAdvances: true, textState, readPage }, 0);
  expect(others).toEqual([]);
  expect(run).toMatchObject({ text: "Will", matrix: [20, 0, 0, 20, 20, 30], direction: "ltr" });
  // Helvetica's W is 944 wide, its i and l are 222.
  expect(run.advances?.map((advance) => Math.round(advance * 50))).toEqual([944, 222, 222, 222]);
  expect(run.width).toBeCloseTo(20 * 1.61);
  expect(run.ascent).toBeGreaterThan(0.7);
  expect(run.descent).toBeLessThan(-0.1);
  expect(await textRuns({ glyphAdvances: true, textState, readPage }, -1)).toEqual([]);
  await task.destroy();
});

/*
 * Runs textRuns against small drawings opened with the real renderer, to check that advances agree
 * with the widths of the font. Each test opens its own drawing with a fresh TextFontMemory, and
 * destroys the loading task at its end.
 */
import { expect, test } from "vitest";
import { loadRenderer } from "./renderer/loadRenderer";
import { testDrawing } from "./testDrawings";
import { TextFontMemory } from "./text-runs/textFontMemory";
import { textRuns } from "./textRuns";

async function openTest(content: string) {
  const library = await loadRenderer();
  const task = library.getDocument({
    data: testDrawing([content]),
    standardFontDataUrl: "/standard_fonts/",
    fontExtraProperties: true,
    disableWorkerRendering: true,
  });
  const document = await task.promise;
  const textState = new TextFontMemory();
  // Pages count from 0 here and from 1 in the renderer; a negative page plays the blank one, for
  // which textRuns gives an empty list.
  const readPage = async (page: number) => (page < 0 ? null : document.getPage(page + 1));
  return { task, textState, readPage };
}

test("gives each character of a real page its own place", async () => {
  const { task, textState, readPage } = await openTest("BT /F1 20 Tf 20 30 Td (Will) Tj ET");
  const [run, ...others] = await textRuns({ glyphAdvances: true, textState, readPage }, 0);
  expect(others).toEqual([]);
  expect(run).toMatchObject({ text: "Will", matrix: [20, 0, 0, 20, 20, 30], direction: "ltr" });
  // Helvetica's W is 944 wide, its i and l are 222.
  expect(run.advances?.map((advance) => Math.round(advance * 50))).toEqual([944, 222, 222, 222]);
  // The four widths add up to 944 + 3 × 222 = 1610 thousandths of the font size of 20.
  expect(run.width).toBeCloseTo(20 * 1.61);
  expect(run.ascent).toBeGreaterThan(0.7);
  expect(run.descent).toBeLessThan(-0.1);
  expect(await textRuns({ glyphAdvances: true, textState, readPage }, -1)).toEqual([]);
  await task.destroy();
});

test("words keep their places where dots stand wide apart behind them", async () => {
  const { task, textState, readPage } = await openTest("BT /F1 20 Tf 20 30 Td [(a Will )-800(. )-800(.)] TJ ET");
  const runs = await textRuns({ glyphAdvances: true, textState, readPage }, 0);
  const { text, advances = [], matrix } = runs.find((run) => run.text.includes("Will"))!;
  // Adding the advances before the W to the run's own x gives the place of the W. If the wide gaps
  // before the dots were shared out over all letters, it would lie too far right.
  const start = advances.slice(0, text.indexOf("W")).reduce((sum, advance) => sum + advance, matrix[4]);
  // Helvetica's a is 556 wide, its blank 278.
  expect(start).toBeCloseTo(20 + 20 * 0.834);
  await task.destroy();
});

/*
 * Runs the PDF/A step through `runStep` on small built files and checks three ends: converted,
 * refused with the sheet named, and cancelled.
 */
import { testPage, testPdf } from "@quorvel/editing/pages/testPdfs";
import { expect, test } from "vitest";
import { Cancelled } from "./cancelled";
import { runStep } from "./runStep";
import { newStep, type StepOptions, toolByKind } from "./stepTools";

const run = (bytes: Uint8Array, options?: StepOptions, isCancelled = () => false) =>
  runStep(newStep(toolByKind("pdfa")!, options), bytes, { isCancelled, onPage() {} });

test("files are converted beside the page; what stands in the way is told by its sheet, and cancelling stops it", async () => {
  const square = "/Type /Annot /Subtype /Square /Rect [10 10 60 60] /C [1 0 0] /F 4";
  const plan = testPdf({ 3: testPage(`/Annots [<< ${square} >>]`) });
  expect(await run(plan)).toMatchObject({ status: "done", note: "Converted to PDF/A-2b" });

  const unknown = "<< /Type /Annot /Subtype /TrapNet /Rect [10 10 60 60] /F 4 >>";
  // Gives the first page the label A-101, which the refusal must show beside object 5.
  const labels = "/PageLabels << /Nums [0 << /P (A-101) >>] >>";
  const lacking = testPdf({ 3: testPage("/Annots [5 0 R]"), 5: unknown }, labels);
  await expect(run(lacking)).rejects.toThrow(/^Cannot be made PDF\/A-2b: .*5 0 R \(sheet A-101\)/);
  // Cancelled from the start, so the signal is already aborted when the conversion is called.
  await expect(run(plan, {}, () => true)).rejects.toThrow(Cancelled);
});

/*
 * Runs the real parser in Node: a sample plan has to yield answers that survive packing, and two
 * made-up sheets have to be refused. The import of the built-ins stands first, so that they are in
 * place before the renderer's script is evaluated.
 */
import "./builtins";
import { readFileSync } from "node:fs";
import { WorkerMessageHandler } from "pdfjs-dist/build/pdf.worker.min.mjs";
import { expect, test } from "vitest";
import { testDrawing } from "../../testDrawings";
import { askAhead } from "./askAhead";
import { packAnswers, unpackAnswers } from "./packing";

test("the renderer answers in Node, too, and its answers come out of their package as they were", async () => {
  const plan = new Uint8Array(readFileSync("samples/sample-plan.pdf"));
  const answers = await askAhead(plan, WorkerMessageHandler);
  expect(answers.fonts).toHaveLength(4);
  const packed = packAnswers(answers);
  expect(Buffer.compare(packAnswers(unpackAnswers(packed)), packed)).toBe(0);
});

// 25,000 rectangles, at a thousand operations a piece, make at least 25 pieces, more than the 20
// that `askAhead` accepts.
test.each([
  ["takes long to draw", "0 0 1 1 re f ".repeat(25_000)],
  ["waits for a picture", `BI /W 300 /H 1 /BPC 8 /CS /G /F /AHx ID ${"80".repeat(300)}> EI`],
])("gives up a sheet that %s", async (_name, content) => {
  await expect(askAhead(testDrawing([content]), WorkerMessageHandler)).rejects.toThrow();
});

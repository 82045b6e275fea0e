/*
 * Checks the order of the drawing operators for an ink signature of one wave and one dot; the pen
 * can be empty because ink never uses it.
 */
import type { SignatureGraphic } from "@quorvel/core/bridge/signing";
import { expect, test } from "vitest";
import { drawGraphic } from "./graphics";
import type { SignaturePen } from "./signaturePen";

test("a drawn signature is as smooth as it was on the sheet, and its dots stay", async () => {
  const wave = [0, 10, 20, 30].map((x) => ({ x, y: x % 20 }));
  const graphic: SignatureGraphic = { kind: "ink", strokes: [wave, [{ x: 15, y: 5 }]], width: 1, colour: [0, 0, 0] };
  const { content } = await drawGraphic({} as SignaturePen, graphic, { x: 0, y: 0, width: 31, height: 11 });
  // Keeps the last word of each line, its operator, so coordinates don't matter here.
  const names = content.split("\n").map((line) => line.split(" ").at(-1));
  expect(names.join(" ")).toBe("j RG w m c c S m l S Q");
});

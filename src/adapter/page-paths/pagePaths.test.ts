/*
 * Runs walkOperatorList on short drawing lists written by hand and compares where the lines end,
 * so that no document has to be opened. The steps are named operations with their operands, which
 * a helper splits into the two parallel arrays of a list.
 */
import { GeometryCollector } from "@quorvel/tools/snapping/geometryCollector";
import { OPERATION, PATH_PAINTING } from "@quorvel/viewer/document/renderer/operations";
import { expect, test } from "vitest";
import { walkOperatorList } from "./pagePaths";

type Step = readonly [operation: keyof typeof OPERATION, ...operands: unknown[]];

/** A stroke from (0, 0) to (x, 0). */
const lineTo = (x: number): Step => ["constructPath", PATH_PAINTING.stroke, [new Float32Array([0, 0, 0, 1, x, 0])]];

async function lineEnds(steps: readonly Step[], visible = true): Promise<number[][]> {
  const list = { fnArray: steps.map(([name]) => OPERATION[name]), argsArray: steps.map(([, ...operands]) => operands) };
  const collector = new GeometryCollector();
  await walkOperatorList(list, collector, { optionalContent: { isVisible: () => visible } });
  const { segBx, segBy } = collector.collect();
  // The collector's numbers are a hundred times those of the page: an end at 4 comes as 400.
  return Array.from(segBx, (x, index) => [x / 100, segBy[index] / 100]);
}

const twice = [2, 0, 0, 2, 0, 0];

test("paths stand where the page shows them", async () => {
  const form: Step[] = [["beginForm", [1, 0, 0, 1, 0, 50]], lineTo(3), ["endForm"]];
  // The form's shift applies before the doubling: (3, 0) goes to (3, 50) and then to (6, 100). The
  // second restore has nothing left to take back and must change nothing.
  const steps: Step[] = [["save"], ["transform", ...twice], lineTo(2), ...form, ["restore"], ["restore"], lineTo(1)];
  expect(await lineEnds(steps)).toEqual([
    [4, 0],
    [6, 100],
    [1, 0],
  ]);
});

test("what isn't seen isn't there: clear paint, paths that only clip, hidden layers and annotations", async () => {
  const layer: Step[] = [["beginMarkedContentWithProperties", "OC", {}], lineTo(4), ["endMarkedContent"]];
  const steps: Step[] = [
    ["save"],
    ["setGraphicsState", [["CA", 0]]],
    lineTo(1),
    ["restore"],
    ["constructPath", 28, [new Float32Array([0, 0, 0, 1, 2, 0])]],
    ["beginAnnotation"],
    lineTo(3),
    ["endAnnotation"],
    ...layer,
    lineTo(5),
  ];
  expect(await lineEnds(steps)).toEqual([
    [4, 0],
    [5, 0],
  ]);
  // With the layer off, the line to 5 remains, so the end of the layer must bring visibility back.
  expect(await lineEnds(steps, false)).toEqual([[5, 0]]);
});

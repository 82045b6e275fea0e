/*
 * Generates 10,000 markups, writes them once as XFDF text, and times two ways of reading that one
 * string. The text is made before the first round, so neither median includes the writing. Markups
 * depend on their index alone, which gives the same input on every run.
 */
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { readXfdf, writeXfdf } from "@quorvel/annotations/xfdf/documents";
import { parseXml } from "@quorvel/core/guardedXml";
import { medianOf, type Result, timeOf } from "./timing";

const MARKUPS = 10_000;
/**
 * Odd, so that `medianOf` finds a true middle: 11 >> 1 is 5, the sixth of the sorted times.
 */
const ROUNDS = 11;

/** Reading markups from XFDF against the bare parse of the same text, by turns; medians in milliseconds. */
export function run(): Result {
  const text = writeXfdf(Array.from({ length: MARKUPS }, (_, index) => markup(index)));
  const ours: number[] = [];
  const reference: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    // Both are timed in every round, so that a machine that slows down midway burdens both
    // medians.
    reference.push(timeOf(() => parseXml(text)));
    ours.push(timeOf(() => readXfdf(text)));
  }
  return { name: "Read 10,000 markups from XFDF", ours: medianOf(ours), reference: medianOf(reference) };
}

/** The kinds that drawings hold most, by turns. */
function markup(index: number): Annotation {
  const page = index % 40;
  // Wraps so that x stays below 800 and y below 1100; the box then ends below 880 and 1130.
  const x = (index * 7.3) % 800;
  const y = (index * 3.1) % 1100;
  const box = { x1: x, y1: y, x2: x + 80, y2: y + 30 };
  // Twelve points in a zigzag: the offsets in y begin 0, 17, 34, 11, 28, since 51 % 40 is 11.
  const points = Array.from({ length: 12 }, (_, at) => ({ x: x + at * 9.5, y: y + ((at * 17) % 40) }));
  const common = { page, author: "Reviewer", subject: "Check", contents: `Remark ${index}` };
  // 10,000 is 1,666 times 6 and 4 over, so cases 0 to 3 get 1,667 markups each, the last two
  // 1,666.
  switch (index % 6) {
    case 0:
      return createAnnotation("square", { ...common, box, rotation: 0 });
    case 1:
      return createAnnotation("polygon", { ...common, points, shape: "free", cloudArcs: "equal" });
    case 2:
      // The same points twice, so an ink markup carries 24 of them.
      return createAnnotation("ink", { ...common, strokes: [points, points], highlighter: false });
    case 3:
      return createAnnotation("text", {
        ...common,
        position: points[0],
        icon: "Comment",
        open: false,
        state: null,
        stateModel: null,
        count: null,
      });
    case 4:
      return createAnnotation("line", {
        ...common,
        start: points[0],
        end: points[5],
        startEnding: "None",
        endEnding: "OpenArrow",
        leader: null,
        caption: null,
      });
    default:
      return createAnnotation("freetext", {
        ...common,
        box,
        rotation: 0,
        kind: "plain",
        callout: null,
        font: { family: "Helvetica", size: 12, colour: { r: 255, g: 0, b: 0, a: 1 } },
        align: "left",
        verticalAlign: "top",
        autoSize: "none",
      });
  }
}

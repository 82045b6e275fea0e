/*
 * Holds back runs of marks alone until a run with other text comes, and attaches them to it if
 * they all stand over it. Otherwise, and at the end of the list, they become runs of their own, so
 * no object is lost and the order stays.
 */
import type { TextObject } from "@quorvel/editing/content/objects/page-objects/pageObject";
import { angleOf, isOnlyMarks, type MarkedRun } from "./textFrames";

const SAME_SIZE = 0.05;
const SAME_ANGLE = 0.01;
const SIDE_ROOM = 0.3;

/** Joins the marks that were drawn apart with the text that follows them. */
export function withMarks(
  objects: readonly TextObject[],
  drawingOf: (object: TextObject) => Pick<MarkedRun, "glyphs" | "ink">,
): MarkedRun[] {
  const runs: MarkedRun[] = [];
  const alone = (run: TextObject): MarkedRun => ({ marks: [], run, ...drawingOf(run) });
  let held: TextObject[] = [];
  for (const run of objects) {
    if (isOnlyMarks(run.text)) {
      held.push(run);
      continue;
    }
    // One mark out of place parts them all; with none held this is true and the run gets an empty
    // list.
    const belong = held.every((mark) => standsOver(mark, run));
    if (!belong) runs.push(...held.map(alone));
    runs.push({ ...alone(run), marks: belong ? held : [] });
    held = [];
  }
  return [...runs, ...held.map(alone)];
}

function standsOver(mark: TextObject, run: TextObject): boolean {
  const size = run.pageSize;
  // The mark's middle counts: for a run from 100 to 150 at size 10 it may lie from 97 to 153.
  const middle = (mark.bounds.x1 + mark.bounds.x2) / 2;
  return (
    Math.abs(mark.pageSize - size) <= SAME_SIZE * size &&
    Math.abs(mark.origin.y - run.origin.y) <= size / 2 &&
    middle >= run.bounds.x1 - SIDE_ROOM * size &&
    middle <= run.bounds.x2 + SIDE_ROOM * size &&
    Math.abs(angleOf(mark) - angleOf(run)) <= SAME_ANGLE
  );
}

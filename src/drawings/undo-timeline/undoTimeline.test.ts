import { createAnnotation } from "@quorvel/annotations/model/operations";
import { AnnotationStore } from "@quorvel/annotations/model/store";
import { MarkupHistory } from "@quorvel/tools/editing/markupHistory";
import { beforeEach, expect, test } from "vitest";
import type { DocumentState } from "./documentState";
import { UndoTimeline } from "./undoTimeline";

let store: AnnotationStore;
let history: MarkupHistory;
let timeline: UndoTimeline;
beforeEach(() => {
  store = new AnnotationStore();
  history = new MarkupHistory(store, { windowMs: 0 });
  timeline = new UndoTimeline(3, 100);
});

const stateOf = (size: number): DocumentState => ({
  ...{ bytes: new Uint8Array(size), file: null, pageIds: ["a"], page: 1, contents: null },
});
const draw = (id: string) => {
  const place = { page: 0, box: { x1: 0, y1: 0, x2: 9, y2: 9 }, rotation: 0 } as const;
  store.add([createAnnotation("square", place, { idGenerator: () => id })]);
  timeline.markupRecorded();
};
function record(what: string, before = stateOf(1)): void {
  timeline.record({ what, before }, history);
  history.clear();
}
const next = (direction: "nextUndo" | "nextRedo") => {
  const found = timeline[direction](history);
  return found.kind === "document" ? found.step.what : found.kind;
};
function go(direction: "nextUndo" | "nextRedo"): string {
  const found = timeline[direction](history);
  if (found.kind === "document") {
    const move = direction === "nextUndo" ? "undone" : "redone";
    timeline[move](found.step, stateOf(1), history.snapshot(), history);
    return found.step.what;
  }
  if (found.kind === "markup") history[direction === "nextUndo" ? "undo" : "redo"]();
  return found.kind;
}

test("changes of both kinds are undone and redone in the order in which they were made", () => {
  draw("a");
  record("Delete");
  draw("b");
  expect([1, 2, 3, 4].map(() => go("nextUndo"))).toEqual(["markup", "Delete", "markup", "none"]);
  expect(store.size).toBe(0);
  expect([1, 2, 3, 4].map(() => go("nextRedo"))).toEqual(["markup", "Delete", "markup", "none"]);
  expect(store.all().map(({ id }) => id)).toEqual(["a", "b"]);
});

test("a new change leaves nothing to redo", () => {
  record("Turn");
  record("Crop");
  go("nextUndo");
  expect(next("nextRedo")).toBe("Crop");
  draw("a");
  expect([next("nextRedo"), next("nextUndo"), timeline.size]).toEqual(["none", "markup", 1]);
});

test("the oldest steps go when there are too many, and when their files take too much", () => {
  for (const what of ["1", "2", "3", "4"]) record(what);
  expect(timeline.done.map(({ what }) => what)).toEqual(["2", "3", "4"]);
  const shared = stateOf(60);
  record("5", shared);
  record("6", shared);
  expect(timeline.size).toBe(3);
  record("7", stateOf(50));
  expect(timeline.done.map(({ what }) => what)).toEqual(["7"]);
  // What the drawing holds itself takes nothing.
  expect([go("nextUndo"), timeline.position, timeline.size]).toEqual(["7", 0, 1]);
});

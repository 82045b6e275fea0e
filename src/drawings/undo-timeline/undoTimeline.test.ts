/*
 * Checks the order, the limits and the messages of undo. Some tests drive a bare UndoTimeline with
 * a MarkupHistory beside it, where the helpers do by hand what timeline.ts does in the app. Others
 * put a drawing in front and go through undo and offerUndo, or fill an OpenTimelines with a small
 * limit of bytes.
 */
import { appStore } from "@app/state/app-store/appStore";
import { type Drawing, makeDrawing } from "@app/state/drawing/drawing";
import { setFrontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { MarkupHistory } from "@quorvel/tools/editing/markupHistory";
import { beforeEach, expect, test, vi } from "vitest";
import type { DrawingMoment } from "./drawingMoment";
import { OpenTimelines } from "./openTimelines";
import { installTimeline, recordCustomSteps } from "./timeline";
import { offerUndo, undo } from "./undoing";
import { NO_HISTORY, UndoTimeline } from "./undoTimeline";

let store: AnnotationStore;
let history: MarkupHistory;
let timeline: UndoTimeline;
beforeEach(() => {
  store = new AnnotationStore();
  // With a window of 0, two markups drawn in a row are two steps, which the tests count on.
  history = new MarkupHistory(store, { windowMs: 0 });
  timeline = new UndoTimeline(3);
});

const stateOf = (size: number): DrawingMoment => ({
  ...{ bytes: new Uint8Array(size), file: null, pageIds: ["a"], page: 1, contents: null },
});
const draw = (id: string) => {
  const place = { page: 0, box: { x1: 0, y1: 0, x2: 9, y2: 9 }, rotation: 0 } as const;
  store.add([createAnnotation("square", place, { idGenerator: () => id })]);
  timeline.markupRecorded();
};
/**
 * The history is cleared after recording, as in timeline.ts: the step has it from then on, and
 * markups drawn later start a new one.
 */
function record(what: string, before = stateOf(1)): void {
  timeline.record({ what, before }, history);
  history.clear();
}
const next = (direction: "nextUndo" | "nextRedo") => {
  const found = timeline[direction](history);
  return found.kind === "document" ? found.step.what : found.kind;
};
/**
 * A document step is only moved within the timeline, with a made-up state for the moment that is
 * left; no pages are shown. Markup steps are left to the history itself.
 */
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
  // The history was cleared when "Delete" was recorded, so the drawing of "a" can be undone only
  // because the step gives its history back.
  expect([1, 2, 3, 4].map(() => go("nextUndo"))).toEqual(["markup", "Delete", "markup", "none"]);
  expect(store.size).toBe(0);
  expect([1, 2, 3, 4].map(() => go("nextRedo"))).toEqual(["markup", "Delete", "markup", "none"]);
  expect(store.all().map(({ id }) => id)).toEqual(["a", "b"]);
});

test("where others have overtaken a step, the person is told", async () => {
  const drawing = makeDrawing({ name: "plan.pdf", bytes: new Uint8Array(1), pageIds: ["a"] });
  store = drawing.store;
  history = drawing.history = new MarkupHistory(store, { windowMs: 0 });
  await inTurn(async (turn) => setFrontDrawing(drawing, turn));
  draw("a");
  draw("b");
  // Someone else removes "b" after it was drawn, so the first undo finds nothing to take back and
  // says so. The second one takes "a".
  store.remove("b", { origin: "remote" });
  await undo();
  expect(appStore.get().toast?.text).toBe("That was changed or deleted since, and stays as it is.");
  await undo();
  expect([store.size, appStore.get().toast]).toEqual([0, null]); // what was told of the step before is over
});

test("a message offers to take back its own step, and no later one", async () => {
  const end = installTimeline();
  const drawing = makeDrawing({ name: "plan.pdf", bytes: new Uint8Array(1), pageIds: ["a"] });
  await inTurn(async (turn) => setFrontDrawing(drawing, turn));
  const undone: string[] = [];
  const offer = (what: string) => {
    recordCustomSteps([{ what, undo: () => undone.push(what), redo: () => {} }]);
    offerUndo(`${what}.`);
    // A change of the app's state makes the installed timeline publish. The offer must outlast
    // that, as the latest step is still the same.
    appStore.set({ tool: "line" }); // no step
    return appStore.get().toast!.action as { readonly run: () => void };
  };
  offer("First").run();
  await vi.waitFor(() => expect(undone).toEqual(["First"]));
  offer("Second");
  // Now the latest step is no longer "Second", so the message that offered it has to go, though
  // nobody used it.
  recordCustomSteps([{ what: "Third", undo: () => undone.push("Third"), redo: () => {} }]);
  expect(appStore.get().toast).toBeNull();

  // What was drawn a moment ago becomes a step only now.
  const { run } = offer("Fourth");
  store = drawing.store;
  drawing.history = new MarkupHistory(store);
  draw("a");
  // The action was kept from before "a" was drawn. Running it must undo neither "Fourth" nor the
  // markup, so the list still has "First" alone and the store one markup.
  run();
  await inTurn(() => {});
  expect([undone, store.size]).toEqual([["First"], 1]);
  end();
});

test("a new change leaves nothing to redo", () => {
  record("Turn");
  record("Crop");
  go("nextUndo");
  expect(next("nextRedo")).toBe("Crop");
  draw("a");
  // "Crop" was undone and is lost with the new markup, so that "Turn" is the one document step
  // left.
  expect([next("nextRedo"), next("nextUndo"), timeline.size]).toEqual(["none", "markup", 1]);
});

test("the oldest steps go when there are too many", () => {
  for (const what of ["1", "2", "3", "4"]) record(what);
  const custom = { undo() {}, redo() {} };
  for (const what of ["a", "b", "c"]) timeline.record({ what, before: stateOf(0), custom }, history); // form fields
  // The limit of 3 drops "1" when "4" comes. The three custom steps push out none of the others.
  expect(timeline.done.map(({ what }) => what).join("")).toBe("234abc");
});

test("files of all drawings share the room: the drawing that was left longest ago loses its oldest steps first", () => {
  const [a, b] = ["a", "b"].map((name) => makeDrawing({ name, bytes: new Uint8Array(1), pageIds: ["1"] }));
  const timelines = new OpenTimelines(100);
  const add = (drawing: Drawing, what: string, before: DrawingMoment) => {
    timelines.cameToFront(drawing);
    timelines.of(drawing).record({ what, before }, null);
    timelines.dropOldest();
  };
  const steps = () =>
    [a, b].map((drawing) =>
      timelines
        .of(drawing)
        .done.map(({ what }) => what)
        .join(""),
    );
  // Two steps hold the same bytes, which count once: 20 + 40 + 40 is exactly 100 after step "4",
  // and nothing goes.
  const shared = stateOf(40);
  add(b, "1", stateOf(20));
  add(a, "2", shared);
  add(a, "3", shared);
  add(b, "4", stateOf(40));
  expect(steps()).toEqual(["23", "14"]);
  add(b, "5", stateOf(20));
  // Step "5" makes it 120. Dropping "2" frees nothing, as "3" holds the same bytes; once "3" goes
  // too, 80 are left.
  expect(steps()).toEqual(["", "145"]);
  add(a, "6", stateOf(50));
  // Step "6" makes it 130, and now b was left longest ago: without "1" it is 110, without "4" it
  // is 70.
  expect(steps()).toEqual(["6", "5"]);

  // What the drawing holds itself takes nothing.
  const [step] = timelines.of(a).done;
  // The 80 bytes and the 20 of "5" just fit into 100. If the 50 that a has back were counted too,
  // "5" would be dropped.
  timelines.of(a).undone(step, stateOf(80), NO_HISTORY, null);
  timelines.dropOldest();
  expect([steps(), timelines.of(a).size]).toEqual([["", "5"], 1]);
  // steps() must not be called after this, since asking for the timeline of b would enter it
  // again.
  timelines.drop(b);
  expect(timelines.drawings).toEqual([a]);
});

/*
 * Checks in a browser that cutting removes only the markups that went to the clipboard. A real
 * store, selection and history are wired to the key handlers, then cut events are sent to the
 * window and their clipboard data is read back.
 */
import { createAnnotation } from "@quorvel/annotations/model/operations";
import { AnnotationStore } from "@quorvel/annotations/model/store";
import { quadFromRect } from "@quorvel/core/geometry";
import { MarkupHistory } from "@quorvel/tools/editing/markupHistory";
import { MarkupSelection } from "@quorvel/tools/selection/markupSelection";
import { expect, test } from "vitest";
import { followClipboardKeys } from "./clipboard";
import type { OpenDrawing } from "./openDrawing";

test("only what can be pasted again is cut", () => {
  const store = new AnnotationStore();
  const selection = new MarkupSelection(store);
  const box = { x1: 10, y1: 10, x2: 60, y2: 30 };
  store.add([
    createAnnotation("highlight", { id: "over text", page: 0, quads: [quadFromRect(box)] }),
    createAnnotation("square", { id: "box", page: 0, box, rotation: 0 }),
  ]);
  // The viewer and the document are left out, because only pasting uses them.
  const drawing = { store, selection, history: new MarkupHistory(store), select: { text: "" } };
  const done = new AbortController();
  followClipboardKeys(drawing as unknown as OpenDrawing, done.signal);
  const cut = (...ids: string[]) => {
    selection.set(ids);
    const clipboardData = new DataTransfer();
    window.dispatchEvent(new ClipboardEvent("cut", { clipboardData }));
    return clipboardData.getData("text/plain");
  };
  expect(cut("over text")).toBe("");
  // The highlight is filtered out, so the square alone is written and then deleted.
  expect(cut("over text", "box")).toContain("<square");
  expect(store.all().map(({ id }) => id)).toEqual(["over text"]);
  // Takes the listeners off the window, where they would outlive this test.
  done.abort();
});

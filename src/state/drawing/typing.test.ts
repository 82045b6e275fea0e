import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation, updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { expect, test } from "vitest";
import { isUnsaved, noteChange, noteSaved } from "./changes";
import { type Drawing, makeDrawing } from "./drawing";
import { markupsAsTyped, Typing } from "./typing";

const BOX = { x1: 0, y1: 0, x2: 9, y2: 9 };
const becomes = (contents: string) => (markup: Annotation) => updateAnnotation(markup, { contents });

/** As the engine does for the drawing in front. */
function drawingWithNote(): Drawing {
  const drawing = makeDrawing({ name: "plan.pdf", bytes: new Uint8Array(1), pageIds: ["1"] });
  drawing.store.add([createAnnotation("square", { id: "a", page: 0, box: BOX, rotation: 0, contents: "Door" })]);
  drawing.store.events.on("change", () => noteChange(drawing));
  return drawing;
}

const store = (drawing: Drawing) => () => drawing.store.update("a", { contents: "Door 1" });
const save = (drawing: Drawing) => noteSaved(drawing, drawing.changes);
const saved = (drawing: Drawing) => markupsAsTyped(drawing).map(({ contents }) => contents);

test("what is stored while a save writes it needs no other save", async () => {
  const drawing = drawingWithNote();
  const typing = new Typing(drawing, "a");
  typing.typed(becomes("Door 1"));
  const { changes } = drawing;
  drawing.writing = Promise.resolve().then(() => {
    noteSaved(drawing, changes);
    return true;
  });
  typing.end(store(drawing)); // a question of the save has taken the focus out of the field
  expect(isUnsaved(drawing)).toBe(true);
  await drawing.writing;
  expect(isUnsaved(drawing)).toBe(false);
});

test("saves have what is typed from the first letter on, the markup once the typing ends", () => {
  const drawing = drawingWithNote();
  const typing = new Typing(drawing, "a");
  typing.typed(becomes("Door 1"));
  expect([isUnsaved(drawing), saved(drawing), drawing.store.get("a")?.contents]).toEqual([true, ["Door 1"], "Door"]);
  typing.typed(() => null);
  expect(saved(drawing)).toEqual([]);
  typing.end();
  expect(saved(drawing)).toEqual(["Door"]);
});

test.each<[string, boolean, (drawing: Drawing, typing: Typing) => void]>([
  ["what was typed is stored", true, (drawing, typing) => typing.end(store(drawing))],
  ["what was typed is dropped", false, (_, typing) => typing.end()],
  [
    "it is stored after a save that has it",
    false,
    (drawing, typing) => {
      save(drawing);
      typing.end(store(drawing));
    },
  ],
  [
    "it is dropped after a save that has it",
    true,
    (drawing, typing) => {
      save(drawing);
      typing.end();
    },
  ],
  [
    "it is dropped after a save that failed, but may have written it",
    true,
    (drawing, typing) => {
      drawing.drafts = ["before", "sent"].map((key) => ({ key, pageIds: drawing.pageIds }));
      typing.end();
    },
  ],
  [
    "it is dropped, and something else was drawn",
    true,
    (drawing, typing) => {
      noteChange(drawing);
      typing.end();
    },
  ],
])("%s: unsaved is %s", (_, isLeftUnsaved, end) => {
  const drawing = drawingWithNote();
  const typing = new Typing(drawing, "a");
  typing.typed(becomes("Door 1"));
  end(drawing, typing);
  expect(isUnsaved(drawing)).toBe(isLeftUnsaved);
});

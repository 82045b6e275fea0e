/*
 * Checks that an imported stamp counts as unchanged again after an undo, until a save has put its
 * changed form into the file. Store, history and looks are real and joined by a change listener;
 * only the document that draws the picture is faked. All steps work on the same stamp, so their
 * order matters.
 */
import { moveMarkup } from "@quorvel/annotations/geometry/bounds/edits";
import { createAnnotation } from "@quorvel/annotations/model/operations";
import { AnnotationStore } from "@quorvel/annotations/model/store";
import { MarkupHistory } from "@quorvel/tools/editing/markupHistory";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document";
import { expect, test } from "vitest";
import { OwnLooks } from "./ownLooks";

test("a markup has its own look back when its change is undone, unless the file was saved with it", async () => {
  const store = new AnnotationStore();
  const history = new MarkupHistory(store);
  const box = { x1: 10, y1: 10, x2: 60, y2: 30 };
  store.add(createAnnotation("stamp", { id: "seal", page: 0, box, rotation: 0, name: "Seal", image: null }), {
    origin: "import",
  });
  const image = {} as HTMLCanvasElement;
  const drawn = { markupAppearance: async () => ({ canvas: image, rect: box }) };
  const looks = new OwnLooks(drawn as unknown as PdfDocument, () => {});
  looks.read([{ id: "seal", page: 0, pdfId: "5R", rect: box }], (id) => store.get(id));
  store.events.on("change", ({ added, modified }) =>
    looks.recognise([...added, ...modified.map(({ after }) => after)]),
  );
  const isOwn = () => looks.isUnchanged(store.get("seal")!);

  store.remove("seal");
  history.undo();
  expect(isOwn()).toBe(true);
  store.update("seal", { opacity: 0.5 });
  expect(isOwn()).toBe(false);
  // The empty set says that the stamp was saved in changed form. Having no image of its own, it
  // keeps its entry but is marked as replaced, so the next undo can't make it unchanged.
  looks.noteSaved(store.all(), new Set());
  history.undo();
  expect(isOwn()).toBe(false);

  // Its picture stays on it all the same.
  store.put([moveMarkup(store.get("seal")!, 5, 0)]);
  expect(looks.pictureOf(store.get("seal")!, 1)).toBeNull();
  // The first request only started the drawing; one turn of the microtask queue lets it finish.
  await Promise.resolve();
  expect(looks.pictureOf(store.get("seal")!, 1)).toEqual({ image, rect: box, move: [1, 0, 0, 1, 5, 0] });
  // Saved without the stamp, so its entry goes and the answer is undefined, not null.
  looks.noteSaved([], new Set());
  expect(looks.pictureOf(store.get("seal")!, 1)).toBeUndefined();
});

import { createAnnotation } from "@quorvel/annotations/model/operations";
import { AnnotationStore } from "@quorvel/annotations/model/store";
import { MarkupHistory } from "@quorvel/tools/editing/markupHistory";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document";
import { expect, test } from "vitest";
import { OwnLooks } from "./ownLooks";

test("a markup has its own look back when its change is undone, unless the file was saved without it", () => {
  const store = new AnnotationStore();
  const history = new MarkupHistory(store);
  const box = { x1: 10, y1: 10, x2: 60, y2: 30 };
  store.add(createAnnotation("stamp", { id: "seal", page: 0, box, rotation: 0, name: "Seal", image: null }), {
    origin: "import",
  });
  const looks = new OwnLooks({} as PdfDocument, () => {});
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
  looks.keepOnly([]);
  history.undo();
  expect(isOwn()).toBe(false);
});

/*
 * Checks when FileLooks asks the document for new pictures, using a stub that records each
 * requested scale.
 */
import type { PageView } from "@quorvel/core/geometry/geometry";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import { expect, test } from "vitest";
import { FileLooks } from "./fileLooks";

test("fields are drawn anew for another size, also a smaller one", async () => {
  const drawnAt: number[] = [];
  const fixedLooks = async (_: number, scale: number) => {
    drawnAt.push(scale);
    return [{ id: "1", x: 0, y: 0, scale, element: document.createElement("canvas") }];
  };
  const looks = new FileLooks({ fixedLooks } as Partial<PdfDocument> as PdfDocument);
  const viewAt = (zoom: number): PageView => ({ box: [0, 0, 9, 9], rotation: 0, zoom, offsetX: 0, offsetY: 0 });
  looks.mount(0, document.createElement("div"), viewAt(1));
  for (const zoom of [1, 4, 3, 1]) {
    // Cancels the layer's multiplication by devicePixelRatio, so the expected scales hold on any
    // screen.
    looks.update(0, viewAt(zoom / devicePixelRatio));
    looks.bitmapShown(0);
  }
  // Zoom 3 rounds up to 4, the scale already requested, so it adds no entry.
  expect(drawnAt).toEqual([1, 4, 1]);
});

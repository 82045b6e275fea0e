/*
 * Checks in a real browser that pictures taken of a page cover it and leave when they should. Each
 * test puts a fake viewer into the body and takes its snapshot; those that carry the picture then
 * change the viewer or its page. As the carrying code looks again once per animation frame,
 * removal is polled for.
 */
import type { PageRotation, PageView } from "@quorvel/core/geometry/geometry";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import { afterEach, expect, test, vi } from "vitest";
import { carryPageSnapshots, snapshotPages } from "./viewCover";

afterEach(() => {
  document.body.replaceChildren();
});

/** A view of one page, painted red, whose own picture is ready once `isPainted` is set. */
function fakeViewer() {
  const element = document.createElement("div");
  element.style.cssText = "position:relative;width:200px;height:100px;background:#00f";
  element.innerHTML =
    '<div class="page" data-page="0" style="position:absolute;left:20px;width:50px;height:40px"></div>';
  const canvas = document.createElement("canvas");
  canvas.width = 50;
  canvas.height = 40;
  const context = canvas.getContext("2d")!;
  context.fillStyle = "#f00";
  // Only the upper 20 of 40 rows are red. The rest stays transparent and comes out white in a
  // snapshot, which paints white under the canvases.
  context.fillRect(0, 0, 50, 20);
  element.firstElementChild!.append(canvas);
  document.body.append(element);
  const viewer = {
    element,
    document: {} as PdfDocument,
    rotation: 0 as PageRotation,
    pageView: () => ({ rotation: viewer.rotation }) as PageView,
    isPainted: false,
    // Only `main` ends the carrying; the coarse backdrop alone leaves the old picture in place.
    bitmapOf: () => ({ main: viewer.isPainted ? "new" : null, backdrop: "coarse" }),
  };
  return viewer;
}

function colourAt(canvas: HTMLCanvasElement, x: number, y: number): number[] {
  // The canvas must be in the document, or its width on the screen is 0 and the ratio is infinite.
  const ratio = canvas.width / canvas.getBoundingClientRect().width;
  return [
    ...canvas
      .getContext("2d")!
      .getImageData(x * ratio, y * ratio, 1, 1)
      .data.slice(0, 3),
  ];
}

test("what a page showed stays until it is drawn anew", async () => {
  const viewer = fakeViewer();
  const pictures = snapshotPages(viewer.element);
  viewer.element.querySelector("canvas")!.remove();
  carryPageSnapshots(viewer, pictures);
  const carried = document.querySelector<HTMLCanvasElement>(".page > .page-carry")!;
  expect([colourAt(carried, 10, 10), colourAt(carried, 10, 30)]).toEqual([
    [255, 0, 0],
    [255, 255, 255],
  ]);
  viewer.isPainted = true;
  await vi.waitFor(() => expect(document.querySelector(".page-carry")).toBeNull());
});

test("a markup that lay on the page is no part of its old picture", () => {
  const { element } = fakeViewer();
  // Cloning copies the size but no pixels. The black fill at z-index 30 lies above the limit of
  // 24, so red must remain.
  const markups = element.querySelector("canvas")!.cloneNode() as HTMLCanvasElement;
  markups.style.cssText = "position:absolute;left:0;top:0;z-index:30";
  markups.getContext("2d")!.fillRect(0, 0, 50, 40);
  element.firstElementChild!.append(markups);
  const picture = snapshotPages(element).get(0)!;
  document.body.append(picture);
  expect(colourAt(picture, 10, 10)).toEqual([255, 0, 0]);
});

type FakeViewer = ReturnType<typeof fakeViewer>;
/**
 * The shallow clone keeps `data-page` but is another element, so the one carrying the picture is
 * no longer connected.
 */
const rebuildPage = ({ element }: FakeViewer) =>
  element.firstElementChild!.replaceWith(element.firstElementChild!.cloneNode());

test.each<[string, (viewer: FakeViewer) => void]>([
  [
    "another drawing comes to the front",
    (viewer) => {
      viewer.document = {} as PdfDocument;
      rebuildPage(viewer);
    },
  ],
  ["its page is drawn otherwise, as without a layer", rebuildPage],
  [
    "its page is turned",
    (viewer) => {
      viewer.rotation = 90;
    },
  ],
])("an old picture goes when %s", async (_, change) => {
  const viewer = fakeViewer();
  carryPageSnapshots(viewer, snapshotPages(viewer.element));
  expect(document.querySelector(".page-carry")).not.toBeNull();
  change(viewer);
  await vi.waitFor(() => expect(document.querySelector(".page-carry")).toBeNull());
  // Leaves time for further frames, in which the picture must not come back on the new element.
  await new Promise((done) => setTimeout(done, 50));
  expect(document.querySelector(".page-carry")).toBeNull();
});

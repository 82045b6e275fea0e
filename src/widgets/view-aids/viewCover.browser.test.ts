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
  context.fillRect(0, 0, 50, 20);
  element.firstElementChild!.append(canvas);
  document.body.append(element);
  const viewer = {
    element,
    isPainted: false,
    bitmapOf: () => ({ main: viewer.isPainted ? "new" : null, backdrop: "coarse" }),
  };
  return viewer;
}

function colourAt(canvas: HTMLCanvasElement, x: number, y: number): number[] {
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

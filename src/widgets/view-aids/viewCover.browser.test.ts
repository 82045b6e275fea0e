import { afterEach, expect, test, vi } from "vitest";
import { runWithViewCover } from "./viewCover";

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
    currentPage: 0,
    isPainted: false,
    bitmapOf: () => ({ main: viewer.isPainted ? "new" : null, backdrop: null }),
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

test.each(["done", "failed"])(
  "what was on the screen stays until it is drawn anew, with the operation %s",
  async (end) => {
    const viewer = fakeViewer();
    const operation = async () => {
      const cover = document.querySelector<HTMLCanvasElement>(".view-cover")!;
      expect([colourAt(cover, 5, 5), colourAt(cover, 30, 10), colourAt(cover, 30, 30)]).toEqual([
        [0, 0, 255],
        [255, 0, 0],
        [255, 255, 255],
      ]);
      viewer.element.querySelector("canvas")!.remove();
      if (end === "failed") throw new Error("no room");
      return end;
    };
    const run = runWithViewCover(() => viewer, operation);
    if (end === "failed") await expect(run).rejects.toThrow("no room");
    else expect(await run).toBe("done");
    expect(colourAt(document.querySelector<HTMLCanvasElement>(".page > .page-carry")!, 10, 10)).toEqual([255, 0, 0]);
    viewer.isPainted = true;
    await vi.waitFor(() => expect(document.querySelector(".view-cover, .page-carry")).toBeNull());
  },
);

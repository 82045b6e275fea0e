import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";

/** However long drawing takes, an old picture is shown for no longer. */
const LONGEST_CARRY_MS = 10_000;

let carried: ReadonlyMap<PageNumber, HTMLCanvasElement> = new Map();
let end = 0;

/** Copies of the pictures that the pages panel shows now. */
export function captureThumbnails(): Map<PageNumber, HTMLCanvasElement> {
  const pictures = new Map<PageNumber, HTMLCanvasElement>();
  if (typeof document === "undefined") return pictures;
  for (const canvas of document.querySelectorAll<HTMLCanvasElement>("[data-thumb-page] canvas")) {
    const page = Number(canvas.closest<HTMLElement>("[data-thumb-page]")?.dataset.thumbPage);
    if (Number.isInteger(page) && canvas.width > 0 && canvas.height > 0) pictures.set(page, copyOf(canvas));
  }
  return pictures;
}

function copyOf(canvas: HTMLCanvasElement): HTMLCanvasElement {
  const copy = document.createElement("canvas");
  draw(canvas, copy);
  return copy;
}

/** Each page of the new order takes its old picture along. */
export function carryThumbnails(
  pictures: ReadonlyMap<PageNumber, HTMLCanvasElement>,
  newToOld: readonly (PageIndex | null)[],
): void {
  carried = new Map(
    newToOld.flatMap((old, index) => {
      const picture = old === null ? undefined : pictures.get(old + 1);
      return picture ? [[index + 1, picture] as const] : [];
    }),
  );
  end = Date.now() + LONGEST_CARRY_MS;
}

/** Draws the old picture of a page until there is a new one; false without one. */
export function drawCarriedThumbnail(page: PageNumber, canvas: HTMLCanvasElement): boolean {
  if (Date.now() >= end) carried = new Map();
  const picture = carried.get(page);
  if (!picture) return false;
  draw(picture, canvas);
  canvas.style.aspectRatio = `${picture.width} / ${picture.height}`;
  return true;
}

function draw(from: HTMLCanvasElement, to: HTMLCanvasElement): void {
  to.width = from.width;
  to.height = from.height;
  to.getContext("2d")?.drawImage(from, 0, 0);
}

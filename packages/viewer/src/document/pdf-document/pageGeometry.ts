import { pauseEvery, yieldToLoop } from "@quorvel/core/events/yieldToLoop";
import type { PageGeometry, Rect } from "@quorvel/core/geometry/geometry";
import { makePageGeometry, writtenRotation } from "@quorvel/core/geometry/page";
import { inflateRect, rectArea, rectContainsRect, rectFromArray, rectIntersection } from "@quorvel/core/geometry/rect";
import { type PageEntry, pageBoxesOf, walkPageList } from "@quorvel/pdf/files/page-readers/pages";
import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { RendererPage } from "../renderer/rendererLibrary";

/** A page as the renderer tells of it, or the file's own page tree. */
export type PageInFile = Pick<RendererPage, "view" | "rotate" | "userUnit" | "ref">;

const BOX_TOLERANCE = 0.01;
const SAME_COORDINATE = 1e-6;
const MIN_USER_UNIT = 0.0001;
const MAX_USER_UNIT = 75_000;

/** How long to work before input gets a turn, in milliseconds. */
const SLICE_MS = 12;

/** The renderer tells of the crop box alone; the other boxes come from the file's objects, where they are at hand. */
export function pageGeometryOf(index: number, page: PageInFile, objects: PdfObjects | null): PageGeometry {
  const { rotate, userUnit, ref } = page;
  const cropBox = rectFromArray(page.view);
  const shown = {
    cropBox,
    rotation: writtenRotation(rotate),
    userUnit: userUnit >= MIN_USER_UNIT && userUnit <= MAX_USER_UNIT ? userUnit : 1,
  };
  const boxes = objects && ref && pageBoxesOf(objects, ref);
  if (!boxes) return makePageGeometry(index, cropBox, shown);
  const holdsPage = boxes.mediaBox && rectContainsRect(inflateRect(boxes.mediaBox, BOX_TOLERANCE), cropBox);
  const mediaBox = holdsPage ? boxes.mediaBox! : cropBox;
  const onMedia = (box: Rect | null) => {
    const shared = box && rectIntersection(box, mediaBox);
    return shared && rectArea(shared) > 0 ? shared : cropBox;
  };
  return makePageGeometry(index, mediaBox, {
    ...shown,
    bleedBox: onMedia(boxes.bleedBox),
    trimBox: onMedia(boxes.trimBox),
    artBox: onMedia(boxes.artBox),
  });
}

/** Whether two geometries show a page alike. */
export function sameGeometry(a: PageGeometry, b: PageGeometry): boolean {
  return (
    a.rotation === b.rotation &&
    a.userUnit === b.userUnit &&
    sameBox(a.cropBox, b.cropBox) &&
    sameBox(a.mediaBox, b.mediaBox)
  );
}

function sameBox(a: Rect, b: Rect): boolean {
  const isSame = (one: number, other: number) => Math.abs(one - other) <= SAME_COORDINATE;
  return isSame(a.x1, b.x1) && isSame(a.y1, b.y1) && isSame(a.x2, b.x2) && isSame(a.y2, b.y2);
}

/** As `pageGeometryOf`, for pages in order; a long list doesn't hold up input. */
export async function pageGeometries(
  pages: readonly PageInFile[],
  objects: PdfObjects | null,
): Promise<readonly PageGeometry[]> {
  const geometries: PageGeometry[] = [];
  const pause = pauseEvery(SLICE_MS);
  for (const [index, page] of pages.entries()) {
    await pause();
    geometries.push(pageGeometryOf(index, page, objects));
  }
  return geometries;
}

/** The pages by the file's own page tree; null when that is broken or has another number of pages. */
export async function readPageEntries(objects: PdfObjects, pageCount: number): Promise<readonly PageEntry[] | null> {
  const walk = walkPageList(objects, pageCount, SLICE_MS);
  for (;;) {
    const step = walk.next();
    if (step.done) return step.value;
    await yieldToLoop();
  }
}

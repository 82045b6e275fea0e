/*
 * Draws each chosen page to a canvas, finds the bounds of the ink in its pixels and crops the page
 * to them. Pages are handled one after the other, with progress reported, and the boxes are
 * collected first so that a single crop change covers them all. If no page has a box, it fails
 * before anything is changed.
 */
import { countText } from "@app/model/wording";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import type { Rect } from "@quorvel/core/geometry/geometry";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { assertPagesUnlocked } from "./command-frame/drawingBytes";
import { op } from "./command-frame/op";
import { changeCrop } from "./cropLabelsSelection";

const PICTURE_WIDTH = 600;

/** Crops each page to what is drawn on it, markups, too. Empty ones stay as they are. */
export function trimToContent(pages: readonly PageNumber[]): Promise<boolean> {
  return op("Trim to content", async () => {
    assertPagesUnlocked();
    // Keyed by page index from 0, while the page numbers count from 1: page 3 is stored under 2.
    const boxes = new Map<number, Rect>();
    for (const [done, page] of pages.entries()) {
      // Counts the pages finished before this one, so two pages report 0 of 2, then 1 of 2.
      pagePanelStore.set({ progress: { done, total: pages.length } });
      const box = await drawnBox(page);
      if (box) boxes.set(page - 1, box);
    }
    if (boxes.size === 0) throw new Error("nothing is drawn on the chosen pages");
    await changeCrop(`Trim ${countText(boxes.size, "page")}`, pages, { kind: "boxes", boxes });
  });
}

/** Null for an empty page, and where no picture of it can be made. */
async function drawnBox(page: PageNumber): Promise<Rect | null> {
  const geometry = engineInFront()
    .engineHandles()
    ?.backend.geometry(page - 1);
  if (!geometry) throw new Error("the page sizes could not be read");
  const canvas = document.createElement("canvas");
  await engineInFront().renderThumbnail(page, canvas, PICTURE_WIDTH, { markups: true });
  const { width, height } = canvas;
  // A canvas without width or height must be caught first, because getImageData throws on a size
  // of zero.
  const pixels = width > 0 && height > 0 && canvas.getContext("2d")?.getImageData(0, 0, width, height).data;
  if (!pixels) return null;
  const [{ boxToFractions, inkBounds }, { viewFractionToUser }] = await Promise.all([
    import("@quorvel/editing/pages/output/print-pdf/inkBounds"),
    import("@quorvel/editing/pages/sequence/pageGeometry"),
  ]);
  const ink = inkBounds(pixels, width, height);
  // Pixel bounds become fractions of the picture, which makes them independent of its size; the
  // crop box and rotation then turn them into the page's own coordinates.
  return ink && viewFractionToUser(boxToFractions(ink, width, height), geometry.cropBox, geometry.rotation);
}

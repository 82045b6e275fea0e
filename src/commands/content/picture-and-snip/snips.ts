/*
 * Works on the snip, a page index and a rectangle in page coordinates that `pageEditStore` holds.
 * Downloading and copying draw that area into a picture without touching the drawing, one at a
 * time under the store's `busy` label, and clear the snip once they succeed. Making a page and
 * cropping change the document through `runContentCommand` instead, and leave the snip as it is
 * here. Page indexes count from 0, while the engine's reader space, the scales and the commands'
 * `page` option take numbers from 1.
 */
import { keepGeoMeasures } from "@app/adapter/documents/lifecycle/geoMeasures";
import { drawingBaseName, keepFile } from "@app/drawings/exporting/downloads";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { noteCopiedSnip } from "@app/state/copiedSnip";
import { frontDrawing } from "@app/state/drawing/front";
import { engineInFront, reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { sessionRefuses } from "@app/state/engine-access/sessionPermissions";
import { newId } from "@quorvel/annotations/model/markupRecord";
import { savedViewport } from "@quorvel/annotations/model/quantities/viewports";
import type { GeoMeasures } from "@quorvel/annotations/pdf/page-measures/currentGeoMeasures";
import { readGeoMeasures } from "@quorvel/annotations/pdf/page-measures/geoMeasures";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { moveRect, rectHeight, rectOverlap, rectWidth, transformRect } from "@quorvel/core/geometry/rect";
import { makeJsonElement, type XmlElement } from "@quorvel/core/guardedXml";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { cropPage, snipToNewPage } from "@quorvel/editing/content/clean-up/crop-and-unused/cropAndSnip";
import { mapOfPlan, planInsertFrom } from "@quorvel/editing/pages/sequence/pagePlan";
import { worldMetresPerPoint } from "@quorvel/measure/scales/scale";
import { type PDFDocument, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { assertPagesUnlocked } from "../../pages/command-frame/drawingBytes";
import { pageCount } from "../../pages/command-frame/op";
import { movedMaps } from "../../pages/long-page/movedMaps";
import { SCALES, VIEWPORTS, viewportsIn } from "../../pages/long-page/stackedElements";
import { clientScaleOnPage, runContentCommand } from "../contentCommands";
import { jpegCodec } from "../contentHandle";
import { type PageEditState, pageEditStore } from "../redaction-marks/pageEditStore";
import { renderPageArea, snipExportScale } from "./areaPictures";

const JPEG_QUALITY = 0.92;

export function setSnipOptions(change: Partial<PageEditState["snipOpt"]>): void {
  // Merges into the present options, so a change of the format alone keeps the chosen scale.
  pageEditStore.set(({ snipOpt }) => ({ snipOpt: { ...snipOpt, ...change } }));
}

export function clearSnip(): void {
  pageEditStore.set({ snip: null });
}

/** The snipped area as a picture file, with the size that it has on paper. */
async function snipImage(type: "image/png" | "image/jpeg") {
  const { snip, snipOpt } = pageEditStore.get();
  // Throws where the commands return quietly, because it runs inside `whileBusy`, which reports
  // the error.
  if (!snip) throw new Error("nothing is snipped");
  const { page, rect } = snip;
  const sheet = engineInFront().readerSpace(page + 1);
  if (!sheet) throw new Error("the page is gone");
  // Two rectangles are in play: `area` gives the size on paper and the scale, while
  // `renderPageArea` needs the untransformed `rect`, which it converts through its own viewport.
  const area = transformRect(sheet.fromPage, rect);
  // A device ratio below 1, as in a browser that is zoomed out, is taken as 1 so that it doesn't
  // coarsen the picture.
  const screenScale = clientScaleOnPage(page, { x: rect.x1, y: rect.y1 }) * Math.max(1, devicePixelRatio);
  // Turns pixels per page unit into pixels per point: 3 pixels at a user unit of 2 make 1.5. For
  // "dpi300" an area of 612 by 792 points gets 300 / 72, about 4.17, and so 2550 by 3300 pixels,
  // within both caps.
  const scale = snipExportScale(snipOpt.scale, area, screenScale / sheet.userUnit);
  const canvas = await renderPageArea(page, rect, scale, appStore.get().viewTurn);
  try {
    // The quality counts for JPEG only; PNG ignores it.
    const file = await canvas.convertToBlob({ type, quality: JPEG_QUALITY });
    return {
      file,
      pixels: { width: canvas.width, height: canvas.height },
      size: { width: rectWidth(area), height: rectHeight(area) },
    };
  } catch (cause) {
    throw new Error("the image could not be made", { cause });
  }
}

export async function downloadSnip(): Promise<void> {
  const { snip, snipOpt } = pageEditStore.get();
  if (!snip || sessionRefuses("saveCopy")) return;
  const isJpeg = snipOpt.format === "jpeg";
  const name = `${drawingBaseName()} p${snip.page + 1} snapshot.${isJpeg ? "jpg" : "png"}`;
  // Noted before the slow drawing starts, so that the file belongs to the drawing that was
  // snipped.
  const drawing = frontDrawing();
  await whileBusy("Download image", async () => {
    const type = isJpeg ? "image/jpeg" : "image/png";
    const kept = await keepFile((await snipImage(type)).file, name, type, drawing);
    // The snip stays when the file wasn't kept, ready for another try.
    if (!kept) return;
    clearSnip();
    showToast(`Snapshot saved as ${kept.name}.`);
  });
}

export async function copySnip(): Promise<void> {
  if (!pageEditStore.get().snip || sessionRefuses("saveCopy")) return;
  await whileBusy("Copy image", async () => {
    // Must stay synchronous and come first: the snip is surely still there, and an await before
    // the clipboard call would use up the press.
    const metresPerPoint = snipMetresPerPoint();
    // The browser wants to be asked at once, while the press still counts: the picture follows.
    const image = snipImage("image/png");
    await navigator.clipboard.write([new ClipboardItem({ "image/png": image.then(({ file }) => file) })]);
    // The same promise that the clipboard waited for, so the area is drawn once. The note is made
    // only after the write has succeeded.
    const { pixels, size } = await image;
    noteCopiedSnip({ pixels, size, metresPerPoint });
    clearSnip();
    showToast("Snapshot copied.");
  });
}

function snipMetresPerPoint(): number | null {
  // Relies on `copySnip` having found a snip in the same synchronous stretch.
  const { page, rect } = pageEditStore.get().snip!;
  const scale = engineInFront().scaleIn(page, rect);
  return scale && worldMetresPerPoint(scale);
}

/** Makes a picture without changing the drawing, one at a time. */
async function whileBusy(label: string, work: () => Promise<void>): Promise<void> {
  // A second call is dropped, not queued. `work` starts without an await before it, which
  // `copySnip` needs for the clipboard.
  if (pageEditStore.get().busy) return;
  pageEditStore.set({ busy: label });
  try {
    await work();
  } catch (error) {
    reportEngineFailure(label, error);
  } finally {
    pageEditStore.set({ busy: null });
  }
}

/** Puts the snipped area onto a page of its own, behind the one that it is from. */
export async function makePageFromSnip(): Promise<boolean> {
  const { snip } = pageEditStore.get();
  const drawing = frontDrawing();
  if (!snip || !drawing) return false;
  const { page, rect } = snip;
  // The index of the new page: a snip from index 2 makes index 3, which people see as page 4.
  const made = page + 1;
  const map = mapOfPlan(planInsertFrom(pageCount(), made, 0, [page]));
  // Filled inside the command, as the document is at hand only there, and used after it has
  // succeeded.
  let maps: GeoMeasures = new Map();
  // The scales among the arguments are worked out before the command starts, while `page` still
  // fits the state from before the insertion.
  const isDone = await runContentCommand(
    "Snip to new page",
    async (document) => {
      // Comes before any change, so a locked page stops the command with the document untouched.
      assertPagesUnlocked();
      await snipToNewPage(document, page, rect, made, jpegCodec);
      // Needs the page that the line above makes, and has to precede the reading of the maps,
      // which would otherwise lack the new page's.
      copyMaps(document, page, made, rect);
      maps = readGeoMeasures(document);
    },
    { page: made + 1, map, scales: scalesOfPart(page, rect, made) },
  );
  if (isDone) keepGeoMeasures(drawing, maps);
  if (isDone) showToast(`Snip added as page ${made + 1}.`);
  return isDone;
}

/** A part of a map is one, too. */
function copyMaps(document: PDFDocument, from: PageIndex, to: PageIndex, { x1, y1 }: Rect): void {
  // Shifts the snip's lower left corner to 0, 0: with a snip from 100, 200, a map corner at 150,
  // 260 lands on 50, 60.
  const maps = movedMaps(document.getPage(from).node, [1, 0, 0, 1, -x1, -y1]);
  if (maps.length > 0) document.getPage(to).node.set(PDFName.of("VP"), document.context.obj(maps));
}

/** The scale of a page, and of what lies in a part of it, for a page of that part alone. */
function scalesOfPart(page: PageIndex, rect: Rect, made: PageIndex): XmlElement[] {
  const { scales, doc } = appStore.get();
  const scale = scales[page + 1];
  const viewports = viewportsIn(engineInFront().elementsBesideMarkups(), doc.pages.length).flatMap((viewport) => {
    // Keeps only the shared part. A snip from 100, 100 to 300, 300 and a viewport from 50, 150 to
    // 200, 400 share 100, 150 to 200, 300, which moves to 0, 50 to 100, 200. The copy gets its own
    // id, as the original remains on its page.
    const box = viewport.page === page && rectOverlap(viewport.box, rect);
    return box ? [{ ...viewport, id: newId(), page: made, box: moveRect(box, -rect.x1, -rect.y1) }] : [];
  });
  // Both elements are returned even when they are empty.
  return [
    makeJsonElement(SCALES, scale ? [{ page: made + 1, ...scale }] : []),
    makeJsonElement(VIEWPORTS, viewports.map(savedViewport)),
  ];
}

export async function cropPageToSnip(): Promise<boolean> {
  const { snip } = pageEditStore.get();
  if (!snip) return false;
  const { page, rect } = snip;
  const crop = (document: Parameters<typeof cropPage>[0]) => {
    assertPagesUnlocked();
    cropPage(document, page, rect);
  };
  // Passes no page map, unlike the insertion, because cropping leaves the order of the pages
  // alone.
  return runContentCommand("Crop page", crop, { page: page + 1 });
}

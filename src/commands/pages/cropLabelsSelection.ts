/** Cropping and labelling pages, and which pages views and prints are about. */

import { countText } from "@app/model/wording";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { frontDrawing } from "@app/state/drawing/front";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import type { DrawingEngine } from "@app/state/engine-access/markupAdapter";
import { type BoxRequest, pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { sameRectsOn } from "@quorvel/core/geometry/readerSpace";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { LabelRange } from "@quorvel/editing/pages/sequence/labelTexts";
import type { CropSpec } from "@quorvel/editing/pages/sequence/pageGeometry";
import { planInsertFrom } from "@quorvel/editing/pages/sequence/pagePlan";
import type { ViewMode } from "@quorvel/viewer/layout/viewModes";
import { chooseTool } from "../tool-choice/chooseTool";
import { assertPagesUnlocked, editInWorker } from "./command-frame/drawingBytes";
import { op, pageCount } from "./command-frame/op";
import { reopenWith, replaceBytes, toIndexes } from "./command-frame/reopening";
import { bringPages } from "./insert-replace-extract/bringPages";
import { appendChange } from "./rangedEdits";

export function cropPages(pages: readonly PageNumber[], crop: CropSpec): Promise<boolean> {
  return op("Crop pages", async () => {
    const what = crop.kind === "reset" ? "Remove crop on" : "Crop";
    await changeCrop(`${what} ${countText(pages.length, "page")}`, pages, crop);
  });
}

/** Crops pages within a command. */
export async function changeCrop(what: string, pages: readonly PageNumber[], crop: CropSpec): Promise<void> {
  assertPagesUnlocked();
  const cropped = toIndexes(pages);
  const { cropPagesOf } = await import("@quorvel/editing/pages/sequence/pageGeometry");
  if (await appendChange(what, (document) => cropPagesOf(document, cropped, crop))) return;
  await reopenWith(what, (await editInWorker({ kind: "crop", pages: cropped, crop })).bytes);
}

/** Lets the person draw a box on a page, for these pages. */
export function startBox(purpose: BoxRequest["purpose"], pages: readonly PageNumber[]): void {
  chooseTool("select");
  pagePanelStore.set({ box: { purpose, pages, page: null, rect: null }, dialog: null, menu: null });
}

export function endBox(): void {
  pagePanelStore.set({ box: null });
}

/** Gives all pages their labels anew. No ranges at all leave them their numbers. */
export function setLabels(ranges: readonly LabelRange[], what = "Change page labels"): Promise<boolean> {
  return op("Page labels", async () => {
    assertPagesUnlocked();
    const { writeLabelRanges } = await import("@quorvel/editing/pages/sequence/pageLabels");
    if (await appendChange(what, (document) => writeLabelRanges(document, ranges))) return;
    await replaceBytes(what, (await editInWorker({ kind: "labels", ranges })).bytes);
  });
}

interface BoxOnPage {
  readonly page: PageNumber;
  readonly rect: Rect;
}

/**
 * What is written at the same place of each page; empty where nothing is, or where it can't be read. It stops early when
 * nobody wants the texts any more.
 */
export async function textsInBox(
  pages: readonly PageNumber[],
  box: BoxOnPage,
  isWanted: () => boolean = () => true,
): Promise<string[]> {
  const engine = engineInFront();
  const texts: string[] = [];
  for (const page of pages) {
    if (!isWanted()) return texts;
    pagePanelStore.set({ progress: { done: texts.length, total: pages.length } });
    texts.push(await textAt(engine, page, box));
  }
  if (isWanted()) pagePanelStore.set({ progress: null });
  return texts;
}

async function textAt(engine: DrawingEngine, page: PageNumber, { page: drawnOn, rect }: BoxOnPage): Promise<string> {
  try {
    const [from, to] = [engine.readerSpace(drawnOn), engine.readerSpace(page)];
    for (const there of from && to ? sameRectsOn(to, from, rect) : []) {
      const text = await engine.textInRect(page, there);
      if (text.trim()) return text;
    }
  } catch {
    // What can't be read has no text.
  }
  return "";
}

/** Puts the pages of an index before the first sheet. */
export function insertSheetIndex(index: Uint8Array, of = frontDrawing()): Promise<boolean> {
  return op(
    "Insert sheet index",
    async () => {
      const { readPageInfo } = await import("@quorvel/editing/pages/sequence/pageGeometry");
      const pages = (await readPageInfo(index)).map((_, page) => page);
      const plan = planInsertFrom(pageCount(), 0, 0, pages);
      await bringPages("Insert sheet index", plan, { name: "Sheet index", bytes: index });
      showToast(`Inserted ${countText(pages.length, "index page")} at the start`);
    },
    { bringsAnnotations: true, of },
  );
}

/** The pages that are seen together with one in a layout. */
export function spreadPages(page: PageNumber, count: number, layout: ViewMode): PageNumber[] {
  if (!/^(facing|cover)/.test(layout)) return [page];
  const isCover = layout.startsWith("cover");
  if (isCover && page === 1) return [1];
  const isFirst = (page % 2 === 0) === isCover;
  const first = isFirst ? page : page - 1;
  return first < count ? [first, first + 1] : [first];
}

export type PrintChoice =
  { readonly range: "all" | "current" | "view" } | { readonly range: "pages"; readonly pages: readonly PageNumber[] };

export function printPages(choice: PrintChoice): PageNumber[] {
  const { page, layout, doc } = appStore.get();
  const count = doc.pages.length;
  switch (choice.range) {
    case "all":
      return Array.from({ length: count }, (_, index) => index + 1);
    case "current":
      return spreadPages(page, count, layout);
    case "view":
      return [page];
    default:
      return [...choice.pages];
  }
}

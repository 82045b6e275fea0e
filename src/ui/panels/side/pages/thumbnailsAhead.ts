import { appStore } from "@app/state/app-store/appStore";
import { frontDrawing } from "@app/state/drawing/front";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { roundThumbPixels } from "@app/state/panel-stores/thumbnailSizes";
import { idleMoment } from "@quorvel/core/events/idleMoment";
import { isSameList } from "@quorvel/core/isSameList";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { FIRST_WIDTH, layOutThumbs } from "./thumbLayout";
import { drawThumbnailAhead } from "./thumbnails";

/** So many fit into the panel of a usual window. */
const MOST_AHEAD = 8;
/** Who has just gone to a page, or changed a markup, may go on. */
const REST_MS = 600;
/** Pages that take longer would keep the drawing itself waiting. */
const SLOW_MS = 400;

/** In bytes. No page of a smaller file takes long. */
const SMALL_FILE = 1_500_000;

const slowDrawings = new WeakSet<object>();

/**
 * From now on the thumbnails around the current page are drawn while the application rests, so that the panel opens with
 * its pictures.
 */
export function keepThumbnailsReady(): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let before: readonly unknown[] = [];
  const follow = () => {
    const { doc, page, markups } = appStore.get();
    const now = [frontDrawing(), doc, page, markups];
    if (isSameList(now, before)) return;
    before = now;
    clearTimeout(timer);
    if (doc.phase === "ready") timer = setTimeout(drawAroundCurrent, REST_MS);
  };
  appStore.subscribe(follow);
  follow();
}

async function drawAroundCurrent(): Promise<void> {
  const start = appStore.get().page;
  const handles = engineInFront().engineHandles();
  if (!handles) return;
  const { viewer, backend, bytes } = handles;
  const isSmall = bytes !== null && bytes.length < SMALL_FILE;
  await viewer.whenFirstPainted;
  const { thumbWidth } = pagePanelStore.get();
  const { cells } = layOutThumbs(appStore.get().doc.pages, FIRST_WIDTH, thumbWidth);
  for (const page of around(start, cells.length)) {
    await idleMoment();
    const { panels, page: current } = appStore.get();
    const pageId = frontDrawing()?.pageIds[page - 1];
    const isStill = current === start && engineInFront().engineHandles()?.backend === backend;
    if (!isStill || !pageId || panels.left === "thumbnails") return;
    if (slowDrawings.has(backend)) return;
    if (!isSmall && backend.isHeavy(page - 1)) continue;
    const width = roundThumbPixels(cells[page - 1]!.picture.width);
    const began = performance.now();
    await drawThumbnailAhead({ pageId, page, width, shown: backend, version: pagePanelStore.get().version });
    if (!isSmall && performance.now() - began > SLOW_MS) slowDrawings.add(backend);
  }
}

/** The page itself first, then its neighbours on both sides. */
function around(page: PageNumber, count: number): readonly PageNumber[] {
  const steps = Array.from({ length: 2 * MOST_AHEAD }, (_, index) => (index % 2 ? (index + 1) / 2 : -index / 2));
  const pages = steps.map((step) => page + step).filter((near) => near >= 1 && near <= count);
  return pages.slice(0, MOST_AHEAD);
}

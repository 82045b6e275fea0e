import { appStore } from "@app/state/app-store/appStore";
import { showToastAfterwards } from "@app/state/app-store/toasts";
import type { Drawing } from "@app/state/drawing/drawing";
import { isPartlyShown, notePartlyShown } from "@app/state/partlyShown";
import { wait } from "@quorvel/core/events/wait";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { formatPageRange } from "@quorvel/editing/pages/sequence/pageRanges";
import { deviceMemoryBudget, viewerBudgets } from "@quorvel/viewer/rendering/memoryBudget";
import { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer/pdfViewer";
import type { Adapter } from "../../engine/adapter";
import { attachPinchZoom } from "../../view/pinchZoom";
import { awaitFirstPaint } from "./awaitFirstPaint";
import { SHEET_MARGIN } from "./firstSheet";

/** The desktop window holds the files themselves, too. */
const DESKTOP_BITMAP_CACHE_BYTES = 33_554_432;

const AFTER_PAINT_MS = 50;

/** The damaged pages that were shown, and those among them of which the person is still to hear. */
interface ShownDamage {
  readonly pages: Set<PageIndex>;
  untold: readonly PageIndex[];
}

const shownDamage = new WeakMap<Drawing, ShownDamage>();

/** The one viewer, made with the first drawing and kept for the page's life. */
export function viewerOf(adapter: Adapter): PdfViewer {
  const { state } = adapter;
  if (!state.host) throw new Error("the drawing area is not on screen yet");
  if (state.viewer) return state.viewer;
  const viewer = new PdfViewer(state.host, { mode: appStore.get().layout, margin: SHEET_MARGIN });
  viewer.setTouchAction("none");
  attachPinchZoom(viewer);
  viewer.events.on("page-failed", ({ page, error }) => {
    const { document } = viewer;
    if (!document || isPartlyShown(document)) return;
    console.error(`Page ${page + 1} could not be drawn:`, error);
    notePartlyShown(document);
  });
  viewer.events.on("page-shown", ({ page }) => void tellOfDamage(adapter, page));
  state.viewer = viewer;
  adapter.wireViewer(viewer);
  return viewer;
}

/** Nobody is to take a page that can't be read for an empty one, or half of its lines for all of them. */
export async function tellOfDamage({ state }: Adapter, page: PageIndex): Promise<void> {
  if (state.viewer) await awaitFirstPaint(state.viewer);
  await wait(AFTER_PAINT_MS); // the page is unpacked once more for this
  const { doc } = state;
  const isDamaged = await doc?.backend.isDamaged(page).catch(() => false); // the drawing was left meanwhile
  if (!doc || !isDamaged || state.doc !== doc) return;
  notePartlyShown(doc.backend);
  const { drawing } = doc;
  const damage = shownDamage.get(drawing) ?? { pages: new Set(), untold: [] };
  shownDamage.set(drawing, damage);
  if (damage.pages.has(page)) return;
  damage.pages.add(page);
  damage.untold = [...damage.untold, page];
  if (damage.untold.length > 1) return; // one message tells of all that come while it waits
  const tell = () => {
    const { untold } = damage;
    damage.untold = [];
    const pages = `${formatPageRange(untold)} of ${drawing.name}`;
    return untold.length === 1
      ? `Page ${pages} is damaged: parts of it can't be shown.`
      : `Pages ${pages} are damaged: parts of them can't be shown.`;
  };
  showToastAfterwards(tell, "error");
}

/** Shares out the memory for a file of this size. Gives how many pages keep their text. */
export function budgetFor(viewer: PdfViewer, fileSize: number): number {
  const { bitmapBytes, textPages } = viewerBudgets(deviceMemoryBudget(), fileSize);
  viewer.setCacheBytes(window.quorvelDesktop ? Math.min(bitmapBytes, DESKTOP_BITMAP_CACHE_BYTES) : bitmapBytes);
  return textPages;
}

/*
 * Switches the presentation of single pages on and off. Entering stores the current view and
 * layout in a module variable before anything on screen changes; leaving takes them out again and
 * puts them back. The view is restored twice, at once and again through afterPanels, each time on
 * the page that was shown last.
 */
import { setPageLayout } from "@app/commands/markup-and-view/view";
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { announceLive } from "@app/widgets/view-aids/announceLive";
import type { ViewMode } from "@quorvel/viewer/layout/viewModes";
import { setMarquee } from "../pointer-input/marqueeZoom";
import { clearTextSelection } from "../pointer-input/textSelection";
import { setFullScreen } from "./fullScreen";
import { setReadMode } from "./readMode";
import { afterPanels, isSameZoom, restoreView, type ViewBefore, viewNow } from "./restoredView";

interface BeforePresenting extends ViewBefore {
  readonly layout: ViewMode;
}

let before: BeforePresenting | null = null;

/** Shows one page at a time on the whole screen; clicks and keys turn the pages. */
export function setPresentation(on: boolean): void {
  // Entering twice would store the single-page layout as the one to go back to.
  if (on === viewerStore.get().presentation) return;
  const drawing = frontDrawing();
  if (!on) endPresenting();
  else if (drawing) present(drawing);
}

function present(drawing: Drawing): void {
  // Ends read mode first, which brings its earlier tool back; setReadMode in turn refuses to start
  // during a presentation.
  setReadMode(false);
  // The layout has to be read before setPageLayout replaces it below.
  before = { ...viewNow(drawing), layout: appStore.get().layout };
  clearTextSelection();
  setMarquee(false);
  viewerStore.set({ presentation: true, menu: null, linkHover: null });
  announceLive("Presentation. Escape leaves it.");
  document.documentElement.classList.add("presenting");
  setPageLayout("single");
  setFullScreen(true);
  callEngine("Fit", (adapter) => adapter.fit("page"));
}

/** Works without a drawing, too: it may have been closed meanwhile. */
function endPresenting(): void {
  viewerStore.set({ presentation: false });
  announceLive("Presentation off.");
  document.documentElement.classList.remove("presenting");
  setFullScreen(false);
  if (!before) return;
  const started = before;
  before = null;
  // Read before the layout changes, so that the person stays on this page, not where presenting
  // began. Pages count from 1 here but from 0 in showView: page 5 is passed as 4.
  const { page } = appStore.get();
  setPageLayout(started.layout);
  restoreView(started, (viewer, view) => viewer.showView(view, page - 1));
  // The browser's window has its old size again. Whoever has zoomed meanwhile is left alone.
  afterPanels(() =>
    restoreView(started, (viewer, view) => {
      if (viewer.view && isSameZoom(viewer.view, view)) viewer.showView(view, page - 1);
    }),
  );
}

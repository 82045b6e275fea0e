import { sheetRecords } from "@app/adapter/documents/lifecycle/sheets";
import type { DrawingMoment } from "@app/drawings/undo-timeline/drawingMoment";
import { appStore } from "@app/state/app-store/appStore";
import { hasPageLabels, withPageLabels } from "@app/state/app-store/pageLabels";
import { noteUndoable } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import type { PageIndex } from "@quorvel/core/pageCounting";

/** All that has to be known to bring the drawing in front back to what it is now. */
export function momentInFront({ bytes, file, pageIds, store, looks }: Drawing): DrawingMoment {
  const contents = { markups: store.all(), looks: new Map(looks), beside: engineInFront().elementsBesideMarkups() };
  return { bytes, file, pageIds, page: appStore.get().page, contents };
}

/** To be called once the viewer shows the pages otherwise. `newToOld` tells where each one was. */
export function publishPages(drawing: Drawing, newToOld: readonly (PageIndex | null)[]): void {
  const { viewer, backend } = engineInFront().engineHandles() ?? {};
  if (!viewer || !backend) return;
  const { doc } = appStore.get();
  const now = { ...doc, pages: sheetRecords(backend) };
  const labels = newToOld.map((old) => (old === null ? null : doc.pages[old]?.label));
  appStore.set({
    doc: hasPageLabels(doc) ? withPageLabels(now, labels) : now,
    page: viewer.currentPage + 1,
    zoom: viewer.zoom,
  });
  pagePanelStore.set(({ version }) => ({ version: version + 1 }));
  noteUndoable(drawing);
}

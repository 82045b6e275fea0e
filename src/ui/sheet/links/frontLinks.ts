import { onHiddenWidgetsChange } from "@app/adapter/form-fields/hiddenWidgets";
import { appStore } from "@app/state/app-store/appStore";
import { frontDrawing } from "@app/state/drawing/front";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import type { EngineHandles } from "@app/state/engine-access/operations/engine";
import type { LinkHover } from "@app/state/viewer-store/viewerState";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { LinkRecord, LinkTarget } from "@quorvel/core/links/linkRecord";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { linkTargetLabel } from "@quorvel/viewer/navigation/linkTargets";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer/pdfViewer";
import { engineHandles } from "../menu-actions/selectedText";
import { DrawingLinks } from "./drawingLinks";
import { LinkLayer, type ShownLinks } from "./linkLayer";

/** The links of the drawing in front; null without one. */
let front: DrawingLinks | null = null;
/** The link under the pointer. It is drawn even where links aren't shown. */
let hot: LinkRecord | null = null;

const shown: ShownLinks = {
  onPage: pageLinksOf,
  get hotId() {
    return hot?.id ?? null;
  },
};
const layer = new LinkLayer(shown, loadPageLinks);
let layeredViewer: PdfViewer | null = null;

export function pageLinksOf(page: PageIndex): readonly LinkRecord[] {
  return front?.onPage(page) ?? [];
}

/** Waits for the links that the file has on the page. */
export async function readPageLinksOf(page: PageIndex): Promise<readonly LinkRecord[]> {
  await front?.load(page);
  return pageLinksOf(page);
}

export function findLinkById(id: string): LinkRecord | null {
  return front?.find(id) ?? null;
}

/** Reads the file's links on a page and draws them, unless that was done before. */
function loadPageLinks(page: PageIndex): void {
  const links = front;
  void links?.load(page).then(() => links === front && layer.refresh(page));
}

/** Draws the links of all pages anew. */
export function refreshLinks(): void {
  layer.refresh();
}

/** Shows the links of a drawing for as long as it is in front. The answer ends that. */
export function followLinks({ viewer, backend, markup }: EngineHandles): () => void {
  const links = new DrawingLinks(backend, markup && frontDrawing());
  front = links;
  if (layeredViewer !== viewer) viewer.addLayer(layer); // its pages ask for their links
  layeredViewer = viewer;
  for (const page of viewer.builtPages) loadPageLinks(page);
  const offs = [
    markup?.store.events.on("change", (change) => links.markupsChanged(change) && refreshLinks()),
    viewer.events.on("pages-remapped", () => {
      links.pagesMoved();
      for (const page of viewer.builtPages) loadPageLinks(page);
    }),
    onHiddenWidgetsChange(refreshLinks),
  ];
  refreshLinks();
  return () => {
    for (const off of offs) off?.();
    setHotLink(null);
    front = null;
    refreshLinks();
  };
}

/** Tells what the pointer is on. */
export function setHotLink(link: LinkRecord | null): void {
  if (hot?.id === link?.id) return;
  const before = hot;
  hot = link;
  for (const page of new Set([before?.page, link?.page])) if (page !== undefined) layer.refresh(page);
  if (!link) engineHandles()?.markup?.tools.active?.restoreCursor?.();
  viewerStore.set({ linkHover: link && hoverOf(link) });
}

function hoverOf({ id, page, rect, target, source }: LinkRecord): LinkHover | null {
  const box = callEngine("Showing the link", (adapter) =>
    adapter.pdfSpanClientRect(page, { x: rect.x1, y: rect.y1 }, { x: rect.x2, y: rect.y2 }),
  );
  if (!box) return null;
  return { id, label: linkLabel(target), web: target.kind === "uri", editable: source === "markup", box };
}

/** Where a link leads, in words. */
export function linkLabel(target: LinkTarget): string {
  return linkTargetLabel(target, pageLabel);
}

/** "A-101", or "3" for a sheet that is only called "Sheet 3". */
function pageLabel(page: PageIndex): string {
  return appStore.get().doc.pages[page]?.label.replace(/^Sheet /, "") || String(page + 1);
}

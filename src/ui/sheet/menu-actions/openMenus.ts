import { selectMarkups } from "@app/commands/markup-and-view/markups";
import { appStore } from "@app/state/app-store/appStore";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import type { MenuTarget } from "@app/state/viewer-store/viewerState";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { selectedRows } from "@app/ui/panels/style/selectedRows";
import type { Point } from "@quorvel/core/geometry/geometry";
import { rectFromQuad } from "@quorvel/core/geometry/quad";
import { inflateRect, rectContainsPoint, rectUnionAll } from "@quorvel/core/geometry/rect";
import { groupHead } from "@quorvel/tools/selection/markupSelection";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { clearTextSelection } from "../pointer-input/textSelection";
import { linkUnderPointer, markupUnderPointer } from "../pointer-input/underPointer";
import { engineHandles, markupHandles, selectedText } from "./selectedText";

/** How far beside the selected text a click still means it, in units of the page. */
const TEXT_SLOP = 2;

/** Opens the menu for what was clicked on the sheet. False leaves the click to the drawing tool. */
export function openPageMenu(pointer: ViewerPointer): boolean {
  const handles = engineHandles();
  const { settings, presentation } = viewerStore.get();
  const tool = handles?.markup?.tools.active;
  if (!handles || !settings.contextMenu || presentation || tool?.draft || tool?.inProgress) return false;
  const origin = handles.viewer.clientToViewer(0, 0);
  const at = { x: pointer.viewer.x - origin.x, y: pointer.viewer.y - origin.y };
  const isOnText = isOnSelectedText(pointer);
  const markup = isOnText ? null : markupUnderPointer(pointer);
  if (markup && openMarkupMenu(markup.id, at)) return true;
  const link = isOnText || markup ? null : linkUnderPointer(pointer);
  const target = targetOf(isOnText, link);
  if (target.kind === "page" && viewerStore.get().textSelection) clearTextSelection();
  const { page, pdf } = pointer;
  viewerStore.set({ menu: { at, target, page, pdf, linkId: link?.id ?? null }, linkHover: null });
  return true;
}

/** The menu is for all that are selected when the clicked one is among them, else for it alone. */
function openMarkupMenu(id: string, at: Point): boolean {
  if (!appStore.get().selection.includes(id)) selectMarkups([id]);
  if (!openSelectionMenu(at)) return false;
  if (viewerStore.get().textSelection) clearTextSelection();
  viewerStore.set({ linkHover: null });
  return true;
}

function targetOf(isOnText: boolean, link: ReturnType<typeof linkUnderPointer>): MenuTarget {
  if (isOnText) return { kind: "text" };
  if (link) return { kind: "link", editable: link.source === "markup", web: link.target.kind === "uri" };
  return { kind: "page", canPaste: true, pagesOff: pagePanelStore.get().pagesLocked !== null };
}

function isOnSelectedText({ page, pdf }: ViewerPointer): boolean {
  const selected = selectedText();
  const box = selected && rectUnionAll(selected.quads.map(rectFromQuad));
  return !!box && !!pdf && selected.page === page && rectContainsPoint(inflateRect(box, TEXT_SLOP), pdf);
}

/** What the selected markups are to a menu; null when there are none. */
export function selectionTarget(): Extract<MenuTarget, { kind: "markup" }> | null {
  const store = markupHandles()?.store;
  const { selection, markups } = appStore.get();
  const rows = selectedRows(markups, selection);
  if (!store || rows.length === 0) return null;
  const groups = new Set(rows.map(({ id }) => groupHead(store, id)?.id ?? id));
  const stampStatus = rows.length === 1 ? rows[0]!.stampStatus : undefined;
  const isAnyLocked = rows.some(({ locked }) => locked);
  return {
    kind: "markup",
    count: groups.size,
    locked: isAnyLocked,
    ...(isAnyLocked && !rows.every(({ locked }) => locked) && { partlyLocked: true }),
    canGroup: groups.size > 1,
    canUngroup: groups.size === 1 && selection.length > 1, // only its head has a row
    canPaste: true,
    mayEdit: callEngine("Reading the selection", (adapter) => adapter.selectionMayEdit()) ?? false,
    ...(stampStatus !== undefined && { stampStatus }),
  };
}

/** Opens the menu of the selected markups; false when there are none. */
export function openSelectionMenu(at: Point): boolean {
  const target = selectionTarget();
  if (!target || viewerStore.get().presentation) return false;
  const { selection, markups } = appStore.get();
  const first = selectedRows(markups, selection)[0]!;
  viewerStore.set({ menu: { at, target, page: first.page - 1, pdf: null, linkId: null } });
  return true;
}

/** For the fields that are selected while a form is being designed. */
export function openFieldMenu(at: Point, count: number): void {
  viewerStore.set({
    menu: { at, target: { kind: "field", count }, page: null, pdf: null, linkId: null },
    linkHover: null,
  });
}

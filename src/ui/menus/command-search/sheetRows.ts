/*
 * Turns the context menus over the sheet into rows for the command search, and adds rows for the
 * links of the current page. Menu items pass through one converter, which drops separators and
 * doubles and gives each row an action that first puts a menu state into the viewer store and then
 * runs the item by its id. Without a selection the markup items are still listed, but turned off.
 */
import { useAppStore } from "@app/state/app-store/useAppStore";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import type { MenuTarget } from "@app/state/viewer-store/viewerState";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { toolSetMenuItems } from "@app/ui/panels/markup-popup/toolSetMenu";
import { followLink } from "@app/ui/sheet/links/following";
import { linkLabel, pageLinksOf } from "@app/ui/sheet/links/frontLinks";
import { addLink, openLinkDialog, removeLink } from "@app/ui/sheet/links/linkMarkups";
import { selectionTarget } from "@app/ui/sheet/menu-actions/openMenus";
import { runMenuAction } from "@app/ui/sheet/menu-actions/runMenuAction";
import { type ContextMenuItem, type ContextMenuRow, contextMenuItems, stampStatusMenuItems } from "../contextMenuModel";
import type { CommandSearchRow } from "./searchRows";

/** What any markup offers, for those who have none selected yet. */
const ANY_MARKUP = {
  ...{ kind: "markup", count: 1, locked: false, mayEdit: true },
  ...{ canPaste: false, canGroup: true, canUngroup: true },
} as const satisfies MenuTarget;

/** The menus at the top have these, and "Add link" is a row of its own. */
const SAID_ELSEWHERE = ["copy", "paste", "duplicate", "delete", "link", "copyText", "textLink"];

/** What the menus over the sheet offer for the selection, and the links of the page. */
export function useSheetRows(): readonly CommandSearchRow[] {
  const hasMarkups = useAppStore(({ selection }) => selection.length > 0);
  const hasText = useViewerStore(({ textSelection }) => textSelection !== null);
  const page = useAppStore((state) => state.page);
  return [
    {
      ...{ label: "Add link", path: "Insert", run: addLink },
      keywords: ["hyperlink", "web address", "url", "page", "jump"],
    },
    ...markupRows(hasMarkups ? selectionTarget() : null),
    ...(hasText ? rowsOf(contextMenuItems({ kind: "text" }), "Selected text", { kind: "text" }) : []),
    ...linkRows(page),
  ];
}

function markupRows(target: Extract<MenuTarget, { kind: "markup" }> | null): readonly CommandSearchRow[] {
  const path = "Selected markups";
  const items = contextMenuItems(target ?? ANY_MARKUP);
  // Whatever an item says of itself, it is turned off here, because there is no selection that it
  // could act on.
  if (!target) {
    return rowsOf(items, path, ANY_MARKUP).map((row) => ({ ...row, disabled: true, why: "Select a markup first" }));
  }
  const { stampStatus, locked } = target;
  // The items "chest" and "stampStatus" are left out, and the tool sets and stamp statuses follow
  // as rows of their own. The last two entries of the status menu are cut off by position, so a
  // change at that menu's end has to be matched here.
  return [
    ...rowsOf(
      items.filter((row) => row === "separator" || !["chest", "stampStatus"].includes(row.id)),
      path,
      target,
    ),
    ...rowsOf(toolSetMenuItems(), `${path} > Save to tool set`, target),
    ...(stampStatus === undefined ? [] : rowsOf(stampStatusMenuItems(stampStatus, locked).slice(0, -2), path, target)),
  ];
}

/**
 * The reason is worked out from the target alone, not from the item. Three markups with a locked
 * one among them give "Not for several markups, or locked ones"; three unlocked ones give "Select
 * one markup only".
 */
function whyOff(target: MenuTarget): string {
  if (target.kind !== "markup" || (target.count === 1 && !target.locked)) return "Not for this selection";
  if (target.count === 1) return "Unlock it first";
  return target.locked ? "Not for several markups, or locked ones" : "Select one markup only";
}

function rowsOf(items: readonly ContextMenuRow[], path: string, target: MenuTarget): CommandSearchRow[] {
  return items
    .filter((item): item is ContextMenuItem => item !== "separator" && !SAID_ELSEWHERE.includes(item.id))
    .map(({ id, label, disabled }) => ({
      ...{ label, path, disabled },
      why: disabled ? whyOff(target) : undefined,
      run() {
        // Only the id is handed to the action, so the target has to be in the store before; the
        // other way round, the action would start with whatever menu state was there.
        viewerStore.set({ menu: { at: { x: 0, y: 0 }, target, page: null, pdf: null, linkId: null } });
        runMenuAction(id);
      },
    }));
}

/** The pointer finds the links of a page by itself; the keyboard finds them here. */
function linkRows(page: number): readonly CommandSearchRow[] {
  const path = `Page ${page} > Links`;
  // Pages count from 1 in the store and in the path, but from 0 here: page 3 asks for the links of
  // 2.
  return pageLinksOf(page - 1).flatMap((link): CommandSearchRow[] => {
    const to = linkLabel(link.target);
    const open = { label: `Open link: ${to}`, path, run: () => followLink(link) };
    // A link from any other source can be followed, but gets no rows to edit or remove it.
    if (link.source !== "markup") return [open];
    return [
      open,
      { label: `Edit link: ${to}`, path, run: () => openLinkDialog("edit", link.id) },
      { label: `Remove link: ${to}`, path, run: () => removeLink(link.id) },
    ];
  });
}

import type { MenuTarget } from "@app/state/viewer-store/viewerState";
import type { Point, Size } from "@quorvel/core/geometry/geometry";
import { tidySeparators } from "./tidySeparators";

/** What the menu over the sheet offers, and where it goes. `runMenuAction` runs the ids. */

export interface ContextMenuItem {
  readonly id: string;
  readonly label: string;
  /** The command whose key stands at the row's end. */
  readonly key?: string;
  /** Stands there where there is no key. */
  readonly hint?: string;
  readonly disabled?: boolean;
  /** Destroys something. */
  readonly danger?: boolean;
}

export type ContextMenuRow = ContextMenuItem | "separator";

type MarkupTarget = Extract<MenuTarget, { kind: "markup" }>;
type PageTarget = Extract<MenuTarget, { kind: "page" }>;
type LinkTarget = Extract<MenuTarget, { kind: "link" }>;
type MenuItemExtras = Omit<ContextMenuItem, "id" | "label">;

const item = (id: string, label: string, extras: MenuItemExtras = {}): ContextMenuItem => ({ id, label, ...extras });
/** The same with the key of the command of this id. */
const keyed = (id: string, label: string, extras: MenuItemExtras = {}): ContextMenuItem =>
  item(id, label, { key: id, ...extras });

export function contextMenuItems(target: MenuTarget): readonly ContextMenuRow[] {
  return tidySeparators(rowsFor(target));
}

function rowsFor(target: MenuTarget): readonly ContextMenuRow[] {
  switch (target.kind) {
    case "field":
      return [
        item("field:properties", "Properties", { disabled: target.count > 1 }),
        item("field:duplicate", "Duplicate", { key: "duplicate" }),
        "separator",
        item("field:delete", "Delete", { key: "delete", danger: true }),
      ];
    case "page":
      return pageRows(target);
    case "markup":
      return target.mayEdit ? markupRows(target) : othersMarkupRows(target);
    case "text":
      return TEXT_ROWS;
    case "link":
      return linkRows(target);
  }
}

function pageRows({ canPaste, pagesOff }: PageTarget): readonly ContextMenuRow[] {
  const disabled = pagesOff;
  return [
    keyed("paste", "Paste here", { disabled: !canPaste }),
    "separator",
    keyed("tool:select", "Select"),
    keyed("tool:pan", "Pan"),
    item("tool:note", "Note"),
    item("tool:highlight", "Highlight"),
    keyed("tool:ink", "Ink"),
    item("tool:highlighter", "Highlighter"),
    keyed("tool:freeText", "Text"),
    item("tool:insertText", "Insert text"),
    item("tool:replaceText", "Replace text"),
    item("tool:snip", "Snapshot"),
    "separator",
    item("zoomHere", "Zoom in here"),
    keyed("fitPage", "Fit page"),
    item("rotateCw", "Rotate view"),
    "separator",
    item("rotatePageCcw", "Rotate page left", { disabled }),
    item("rotatePageCw", "Rotate page right", { disabled }),
    item("longPage", "One long page", { disabled }),
    item("deletePage", "Delete page", { disabled, danger: true }),
  ];
}

function markupRows({
  count,
  locked,
  partlyLocked,
  canGroup,
  canUngroup,
  canPaste,
  stampStatus,
}: MarkupTarget): readonly ContextMenuRow[] {
  const severalOrLocked = count > 1 || locked;
  return [
    item("comment", "Comment", { disabled: count > 1 }),
    item("style", "Style"),
    keyed("zoomSelection", "Zoom to"),
    "separator",
    keyed("copy", "Copy"),
    keyed("paste", "Paste", { disabled: !canPaste }),
    keyed("duplicate", "Duplicate", { disabled: locked }),
    item("link", "Add link", { disabled: severalOrLocked }),
    ...(canGroup ? [item("group", "Group")] : []),
    ...(canUngroup ? [item("ungroup", "Ungroup")] : []),
    item("lock", locked && !partlyLocked ? "Unlock" : "Lock"),
    item("rename", "Rename", { disabled: severalOrLocked }),
    item("rotateMarkupCw", "Rotate right", { disabled: locked }),
    item("rotateMarkupCcw", "Rotate left", { disabled: locked }),
    item("chest", "Save to tool chest"),
    ...(count === 1 ? stampStatusEntry(stampStatus, locked) : []),
    "separator",
    keyed("delete", "Delete", { disabled: locked, danger: true }),
  ];
}

/** Markups that the person may look at and answer, but not change. */
function othersMarkupRows({ count, canPaste, canUngroup }: MarkupTarget): readonly ContextMenuRow[] {
  return [
    item("comment", "Comment", { disabled: count > 1 }),
    keyed("zoomSelection", "Zoom to"),
    "separator",
    keyed("paste", "Paste", { disabled: !canPaste }),
    ...(canUngroup ? [item("ungroup", "Ungroup")] : []),
  ];
}

const TEXT_ROWS: readonly ContextMenuRow[] = [
  item("copyText", "Copy", { key: "copy" }),
  "separator",
  item("text:highlight", "Highlight"),
  item("text:underline", "Underline"),
  item("text:squiggly", "Squiggly"),
  item("text:strikeout", "Strikeout"),
  "separator",
  item("textEdit:insertText", "Insert text"),
  item("textEdit:replaceText", "Replace text"),
  "separator",
  item("textLink", "Add link"),
  item("textRedact", "Mark for redaction"),
  item("textComment", "Comment"),
];

function linkRows({ editable, web }: LinkTarget): readonly ContextMenuRow[] {
  return [
    item("followLink", web ? "Open link" : "Go to page"),
    ...(web ? [item("copyLink", "Copy address")] : []),
    ...(editable
      ? (["separator", item("editLink", "Edit link"), item("removeLink", "Remove link", { danger: true })] as const)
      : []),
  ];
}

const menuStampStatuses: readonly string[] = [
  ...["Approved", "Reviewed", "Rejected", "Revised", "Received", "For comment"],
];

/** The row that opens the list of statuses; none for a markup without one. */
function stampStatusEntry(status: string | undefined, locked: boolean): readonly ContextMenuRow[] {
  if (!status) return [];
  return ["separator", item("stampStatus", "Stamp status", { hint: status, disabled: locked })];
}

/** That list. It takes the place of the other rows until "Back" is picked. */
export function stampStatusMenuItems(current: string, locked: boolean): readonly ContextMenuRow[] {
  const statuses = menuStampStatuses.includes(current) ? menuStampStatuses : [...menuStampStatuses, current];
  return [
    ...statuses.map((status) =>
      item(`stampStatus:${status}`, `Status: ${status}`, { disabled: locked || status === current }),
    ),
    "separator",
    item("stampStatusBack", "Back"),
  ];
}

interface ClearArea extends Point, Size {}

/**
 * The left and top of a menu at a point of the window: beside the point and inside the window, and if there is room,
 * not over the thing that it is about.
 */
export function placeMenu(at: Point, menu: Size, window: Size, margin = 4, clear: ClearArea | null = null): Point {
  const right = window.width - margin;
  const bottom = window.height - margin;
  const x = at.x + margin + menu.width > right ? Math.max(margin, at.x - menu.width - margin) : at.x + margin;
  const y = at.y + margin + menu.height > bottom ? Math.max(margin, bottom - menu.height) : at.y + margin;
  const isOver =
    clear &&
    x < clear.x + clear.width &&
    clear.x < x + menu.width &&
    y < clear.y + clear.height &&
    clear.y < y + menu.height;
  if (!isOver) return { x, y };

  const below = clear.y + clear.height + margin;
  const above = clear.y - menu.height - margin;
  if (below + menu.height <= bottom) return { x, y: below };
  if (above >= margin) return { x, y: above };
  const rightOf = clear.x + clear.width + margin;
  const leftOf = clear.x - menu.width - margin;
  if (rightOf + menu.width <= right) return { x: rightOf, y };
  return { x: leftOf >= margin ? leftOf : x, y };
}

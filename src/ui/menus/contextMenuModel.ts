/*
 * Builds the rows of the menu over the sheet from what was clicked, and works out where the menu
 * goes. `contextMenuItems` picks the rows by the target's kind and tidies their separators; labels
 * and icons come from the command, page command and tool tables, with changes for the target laid
 * over them. A stamp's statuses are a second list that is built separately. `placeMenu` knows
 * nothing of the rows and needs only the menu's size.
 */
import { toolsById } from "@app/commands/tool-choice/ribbonTabs";
import type { IconName } from "@app/model/tool-registry/icons";
import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import type { MenuTarget } from "@app/state/viewer-store/viewerState";
import type { Point, Size } from "@quorvel/core/geometry/geometry";
import { type CommandId, commands } from "./commands/commands";
import { type PageCommandId, pageCommand } from "./commands/pageCommands";
import { tidySeparators } from "./tidySeparators";

/** What the menu over the sheet offers, and where it goes. `runMenuAction` runs the ids. */

export interface ContextMenuItem {
  /**
   * Either a command's own id, one with a prefix ("page:", "tool:", "stampStatus:"), or a name
   * used only here, such as "chest". The prefix keeps `page:rotateCw` apart from `rotateCw`, which
   * stand in the same menu.
   */
  readonly id: string;
  readonly label: string;
  readonly icon?: IconName;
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
type MenuItemExtras = Omit<ContextMenuItem, "id">;

/** The row of a command. What depends on the target stands in `extras`. */
function row(id: CommandId, extras: Partial<MenuItemExtras> = {}): ContextMenuItem {
  // `extras` comes last and so wins over the table: "Paste here" replaces the label of `paste` but
  // keeps the rest. The id can't be overridden, as `MenuItemExtras` leaves it out.
  return { id, ...commands[id].sheet!, ...extras };
}

/** The page that was clicked is what it is done to. */
function pageRow(id: PageCommandId, isOff: boolean): ContextMenuItem {
  const { sheet, danger } = pageCommand(id);
  return { id: `page:${id}`, ...sheet!, danger, disabled: isOff };
}

/**
 * The label can differ from the tool's own, as "Snapshot" does for `snip`. `key` repeats the id
 * under which `shortcutCommands` lists the tool, so that the row's key can be looked up by it.
 */
function toolRow(tool: ToolKind, label = toolsById.get(tool)!.label): ContextMenuItem {
  const { icon, key } = toolsById.get(tool)!;
  return { id: `tool:${tool}`, label, icon, key: key === "" ? undefined : `tool:${tool}` };
}

export function contextMenuItems(target: MenuTarget): readonly ContextMenuRow[] {
  return tidySeparators(rowsFor(target));
}

/**
 * Each kind returns and there is no default, so under strict null checks a new kind of target is a
 * type error here until it has rows.
 */
function rowsFor(target: MenuTarget): readonly ContextMenuRow[] {
  switch (target.kind) {
    case "field":
      return [
        row("field:properties", { disabled: target.count > 1 }),
        row("field:duplicate"),
        "separator",
        row("field:delete"),
      ];
    case "page":
      return pageRows(target);
    case "markup":
      return target.mayEdit ? markupRows(target) : othersMarkupRows(target);
    case "text":
      return TEXT_ROWS.map((id) => (id === "separator" ? id : row(id)));
    case "link":
      return linkRows(target);
  }
}

/**
 * `pagesOff` disables only the rows that change the page. `rotateCw` occurs twice: through `row`
 * it turns the view and stays available, through `pageRow` it turns the page.
 */
function pageRows({ canPaste, pagesOff }: PageTarget): readonly ContextMenuRow[] {
  return [
    row("paste", { label: "Paste here", disabled: !canPaste }),
    "separator",
    ...(["select", "pan", "note", "highlight", "ink", "highlighter"] as const).map((tool) => toolRow(tool)),
    ...(["freeText", "insertText", "replaceText"] as const).map((tool) => toolRow(tool)),
    toolRow("snip", "Snapshot"),
    "separator",
    row("zoomHere"),
    row("fitPage"),
    row("rotateCw"),
    "separator",
    ...(["rotateCcw", "rotateCw", "longPage", "delete"] as const).map((id) => pageRow(id, pagesOff)),
  ];
}

/**
 * A locked markup can still be copied, restyled and saved to the tool chest, but not moved on to a
 * copy, turned or deleted. "Unlock" is offered only if all are locked: with `partlyLocked` the row
 * keeps its usual "Lock".
 */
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
    row("comment", { disabled: count > 1 }),
    row("style"),
    row("zoomSelection"),
    "separator",
    row("copy"),
    row("paste", { disabled: !canPaste }),
    row("duplicate", { disabled: locked }),
    row("link", { disabled: severalOrLocked }),
    ...(canGroup ? [row("group")] : []),
    ...(canUngroup ? [row("ungroup")] : []),
    row("lock", locked && !partlyLocked ? { label: "Unlock", icon: "unlock" } : {}),
    row("rename", { disabled: severalOrLocked }),
    row("rotateMarkupCw", { disabled: locked }),
    row("rotateMarkupCcw", { disabled: locked }),
    { id: "chest", label: "Save to tool chest", icon: "toolChest" },
    ...(count === 1 ? stampStatusEntry(stampStatus, locked) : []),
    "separator",
    row("delete", { disabled: locked }),
  ];
}

/** Markups that the person may look at and answer, but not change. */
function othersMarkupRows({ count, canPaste, canUngroup }: MarkupTarget): readonly ContextMenuRow[] {
  // Rows that don't apply are left out here instead of being disabled; only commenting on several
  // and pasting with nothing to paste are shown as disabled.
  return [
    row("comment", { disabled: count > 1 }),
    row("zoomSelection"),
    "separator",
    row("paste", { disabled: !canPaste }),
    ...(canUngroup ? [row("ungroup")] : []),
  ];
}

const TEXT_ROWS: readonly (CommandId | "separator")[] = [
  "copyText",
  "separator",
  ...(["text:highlight", "text:underline", "text:squiggly", "text:strikeout"] as const),
  "separator",
  ...(["textEdit:insertText", "textEdit:replaceText"] as const),
  "separator",
  ...(["textLink", "textRedact", "textComment"] as const),
];

/**
 * The separator belongs to the editable part, so a link that can't be edited doesn't end with one.
 */
function linkRows({ editable, web }: LinkTarget): readonly ContextMenuRow[] {
  return [
    row("followLink", web ? { label: "Open link" } : {}),
    ...(web ? [row("copyLink")] : []),
    ...(editable ? (["separator", row("editLink"), row("removeLink")] as const) : []),
  ];
}

const menuStampStatuses: readonly string[] = [
  ...["Approved", "Reviewed", "Rejected", "Revised", "Received", "For comment"],
];

/** The row that opens the list of statuses; none for a markup without one. */
function stampStatusEntry(status: string | undefined, locked: boolean): readonly ContextMenuRow[] {
  if (!status) return [];
  return ["separator", { id: "stampStatus", label: "Stamp status", icon: "stamp", hint: status, disabled: locked }];
}

/** That list. It takes the place of the other rows until "Back" is picked. */
export function stampStatusMenuItems(current: string, locked: boolean): readonly ContextMenuRow[] {
  // A status outside the fixed list is added in a new array, so the shared list stays as it is:
  // "Draft" makes seven rows. The current one is disabled, as picking it would change nothing.
  const statuses = menuStampStatuses.includes(current) ? menuStampStatuses : [...menuStampStatuses, current];
  return [
    ...statuses.map((status) => ({
      id: `stampStatus:${status}`,
      label: `Status: ${status}`,
      disabled: locked || status === current,
    })),
    "separator",
    { id: "stampStatusBack", label: "Back", icon: "backward" },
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
  // Sideways the menu flips to the point's other side, but vertically it only slides up until it
  // fits. If it is larger than the room, `Math.max` keeps its left or top at the margin and lets
  // the far side run over.
  const x = at.x + margin + menu.width > right ? Math.max(margin, at.x - menu.width - margin) : at.x + margin;
  const y = at.y + margin + menu.height > bottom ? Math.max(margin, bottom - menu.height) : at.y + margin;
  // The comparisons are strict, so edges that merely touch don't count as covering. The check
  // below also tells TypeScript that `clear` isn't null, which holds only as long as the parameter
  // is never reassigned.
  const isOver =
    clear &&
    x < clear.x + clear.width &&
    clear.x < x + menu.width &&
    y < clear.y + clear.height &&
    clear.y < y + menu.height;
  if (!isOver) return { x, y };

  const below = clear.y + clear.height + margin;
  const above = clear.y - menu.height - margin;
  // Only `y` changes, since `x` was already fitted to the window. For a thing at 350 that is 100
  // high, below is 454 and 454 + 300 passes 596, so the menu goes above, at 350 - 300 - 4 = 46.
  if (below + menu.height <= bottom) return { x, y: below };
  if (above >= margin) return { x, y: above };
  const rightOf = clear.x + clear.width + margin;
  const leftOf = clear.x - menu.width - margin;
  if (rightOf + menu.width <= right) return { x: rightOf, y };
  // With no room on any side the first place stands, over the thing: staying within reach of the
  // point counts for more than keeping it clear.
  return { x: leftOf >= margin ? leftOf : x, y };
}

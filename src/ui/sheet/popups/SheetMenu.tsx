/*
 * Draws the context menu of the sheet from the store's `menu`, and passes the picked row on to
 * `runMenuAction`. A local `MenuView` says which list is showing and whether a page's menu is
 * unfolded, so sublists replace one another inside the same popup. A page's menu splits its rows
 * in two: the quick tools go in a row of icons, the rest in a list below that "More" unfolds. Keys
 * are handled once, on the element around both parts.
 */
import "./popups.css";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import type { ContextMenuState } from "@app/state/viewer-store/viewerState";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { useShortcutHints } from "@app/ui/menus/commands/shortcuts";
import {
  type ContextMenuItem,
  type ContextMenuRow,
  contextMenuItems,
  placeMenu,
  stampStatusMenuItems,
} from "@app/ui/menus/contextMenuModel";
import { tidySeparators } from "@app/ui/menus/tidySeparators";
import { moveFocus } from "@app/widgets/arrowKeys";
import { Icon } from "@app/widgets/Icon";
import { focusTyped, MenuButtonRow } from "@app/widgets/menu/Menu";
import { type PlaceRule, Popup } from "@app/widgets/popup/Popup";
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from "react";
import { toolSetMenuItems } from "../../panels/markup-popup/toolSetMenu";
import { runMenuAction, selectionClientBox } from "../menu-actions/runMenuAction";

/** The tools that a menu of the page shows first, as a row of icons. */
const QUICK_COMMANDS: ReadonlySet<string> = new Set([
  ...["tool:pan", "tool:note", "tool:highlight", "tool:ink", "tool:highlighter"],
  ...["tool:freeText", "tool:insertText", "tool:replaceText"],
]);

/** The menu for what was clicked on the sheet. */
export function SheetMenu() {
  const menu = useViewerStore((state) => state.menu);
  return menu && <OpenMenu menu={menu} />;
}

/** What an open menu shows. Each change is a turn, after which it is placed anew. */
interface MenuView {
  /**
   * The menu this view was made for. `OpenMenu` compares it with the one in the store to notice
   * that another was opened.
   */
  readonly menu: ContextMenuState;
  readonly list: "actions" | "toolSets" | "stampStatuses";
  /** Of a page's menu, more than its quick tools. */
  readonly isWhole: boolean;
  /**
   * Serves as the `key` of the popup, so that a higher number mounts it anew and its place is
   * worked out for the new content.
   */
  readonly turn: number;
}

const closeMenu = () => viewerStore.set({ menu: null });

function OpenMenu({ menu }: { readonly menu: ContextMenuState }) {
  const [view, setView] = useState<MenuView>({ menu, list: "actions", isWhole: false, turn: 0 });
  const turnTo = (change: Partial<MenuView>) => setView({ ...view, ...change, turn: view.turn + 1 });
  // Another menu opened over this one begins again at its actions, folded. Setting state during
  // rendering makes React start over before the old view is painted, and the comparison then
  // holds, so it doesn't loop.
  if (view.menu !== menu) turnTo({ menu, list: "actions", isWhole: false });
  // A ref, so that the same object reaches `focusTyped` at each key press, across renders.
  const typed = useRef({ text: "", at: 0 });
  const moveInMenu = (event: KeyboardEvent<HTMLElement>) => {
    // Read from the page at each key press, because the buttons differ from view to view. Disabled
    // ones are left out, so the focus passes over them.
    const buttons = [...event.currentTarget.querySelectorAll<HTMLElement>("button:not(:disabled)")];
    // Tab closes the menu. Other keys are offered to `moveFocus` first, and just those it doesn't
    // take go on to `focusTyped`.
    if (event.key === "Tab") closeMenu();
    else if (!moveFocus(event, buttons, "both")) focusTyped(event, buttons, typed.current);
  };
  // The mark on the root element lasts as long as `OpenMenu` is mounted. Turning to another list
  // remounts the popup but not this component, so the bars don't flicker back in between.
  useLayoutEffect(() => {
    // The bars over the sheet hide meanwhile.
    document.documentElement.dataset.sheetMenu = "open";
    return () => {
      delete document.documentElement.dataset.sheetMenu;
    };
  }, []);

  const rows = rowsOf(view);
  const isPageMenu = menu.target.kind === "page" && view.list === "actions";
  const isQuick = (row: ContextMenuRow): row is ContextMenuItem => row !== "separator" && QUICK_COMMANDS.has(row.id);
  // Taking the quick tools out can leave separators with nothing between them, so the tidying has
  // to come after the filter.
  const listed = isPageMenu ? tidySeparators(rows.filter((row) => !isQuick(row))) : rows;
  // Three ids don't act on the drawing: they lead to another list or back, and must be caught
  // before `runMenuAction`.
  const pick = (id: string) => {
    if (id === "chest") turnTo({ list: "toolSets" });
    else if (id === "stampStatus") turnTo({ list: "stampStatuses" });
    else if (id === "stampStatusBack") turnTo({ list: "actions" });
    else runMenuAction(id);
  };
  return (
    <Popup
      key={view.turn}
      anchor={menu.at}
      label="Sheet menu"
      role="menu"
      className="menu sheet-menu"
      place={placeBeside(menu)}
      onClose={closeMenu}
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it only listens to the keys of the menu's rows */}
      <div onKeyDown={moveInMenu} onContextMenu={(event) => event.preventDefault()}>
        {isPageMenu && (
          <QuickRow
            items={rows.filter(isQuick)}
            isWhole={view.isWhole}
            onPick={pick}
            onMore={() => turnTo({ isWhole: !view.isWhole })}
          />
        )}
        {isPageMenu && view.isWhole && <hr />}
        {view.list === "toolSets" && <h3 role="presentation">Save to tool set</h3>}
        {(!isPageMenu || view.isWhole) && <MenuList rows={listed} onPick={pick} />}
      </div>
    </Popup>
  );
}

/**
 * Statuses exist just for markups. For another kind of target that list falls through to the
 * ordinary actions.
 */
function rowsOf({ menu: { target }, list }: MenuView): readonly ContextMenuRow[] {
  if (list === "toolSets") return toolSetMenuItems();
  if (list === "stampStatuses" && target.kind === "markup") {
    return stampStatusMenuItems(target.stampStatus ?? "", target.locked);
  }
  return contextMenuItems(target);
}

const MARGIN = 4;

/** At the pointer, but not over the text or the markups that the menu is about. */
function placeBeside({ target }: ContextMenuState): PlaceRule {
  // The store and the selection are read when the popup asks for its place, not when the menu
  // renders. A page's menu has nothing to keep clear of, so `clear` is null there.
  return ({ left, top }, size, room) => {
    const text = target.kind === "text" ? viewerStore.get().textSelection?.box : null;
    const clear = target.kind === "markup" ? selectionClientBox() : (text ?? null);
    const at = placeMenu({ x: left, y: top }, size, room, MARGIN, clear);
    // The menu may reach down to the margin and no further: in a room 700 high, with its top at
    // 500, it gets 700 - 500 - 4 = 196.
    return { left: at.x, top: at.y, maxHeight: room.height - at.y - MARGIN };
  };
}

interface QuickRowProps {
  readonly items: readonly ContextMenuItem[];
  readonly isWhole: boolean;
  readonly onPick: (id: string) => void;
  readonly onMore: () => void;
}

/**
 * The buttons are out of the Tab order, since the arrow keys handled in `OpenMenu` move among
 * them.
 */
function QuickRow({ items, isWhole, onPick, onMore }: QuickRowProps) {
  const { tip } = useShortcutHints();
  return (
    <div className="quick-row" role="presentation">
      {items.map((item) => (
        <button
          key={item.id}
          type="button"
          role="menuitem"
          tabIndex={-1}
          aria-label={item.label}
          title={tip(item.label, item.key ?? "")}
          disabled={item.disabled}
          onClick={() => onPick(item.id)}
        >
          <Icon name={item.icon!} />
        </button>
      ))}
      <button
        type="button"
        role="menuitem"
        tabIndex={-1}
        aria-label="More"
        title="More"
        aria-expanded={isWhole}
        onClick={onMore}
      >
        <Icon name="more" />
      </button>
    </div>
  );
}

interface MenuListProps {
  readonly rows: readonly ContextMenuRow[];
  readonly onPick: (id: string) => void;
}

function MenuList({ rows, onPick }: MenuListProps) {
  const { key: keyOf } = useShortcutHints();
  return rows.map((row, place) => {
    // biome-ignore lint/suspicious/noArrayIndexKey: separators have nothing but their place
    if (row === "separator") return <hr key={place} />;
    const { id, label, icon, key, hint, disabled, danger } = row;
    // The key that the command has at present wins over the row's own hint, which shows when there
    // is no such key.
    const shown = { id, label, icon, hint: (key && keyOf(key)) ?? hint, disabled, danger };
    return <MenuButtonRow key={id} row={shown} onPick={() => onPick(id)} />;
  });
}

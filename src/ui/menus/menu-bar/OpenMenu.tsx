/*
 * Draws the open menu as a popover list, and a second list for the submenu when the state names a
 * row that has one. A pick or hover in either list goes through pickRow or hoverRow and leaves as
 * a step through onStep; nothing here changes the state itself. Each list shows itself, is
 * measured, and only then is placed under its bar button or beside its parent row. The parent list
 * comes first because the submenu's place is read from the parent's row in the document.
 */
import { classNames } from "@app/widgets/classNames";
import { type RefObject, useLayoutEffect, useRef } from "react";
import { AppMenuRow } from "./AppMenuRow";
import { hoverRow, type MenuBarState, type MenuStep, pickRow } from "./menuBarState";
import { type AppMenu, type MenuBarRow, type MenuEntry, parseAccelerator } from "./menuEntry";

/**
 * Kept free at the right and bottom edges of the window; at the left a menu may touch the edge.
 */
const WINDOW_MARGIN = 8;

interface OpenMenuProps {
  readonly menu: AppMenu;
  readonly state: MenuBarState;
  readonly bar: RefObject<HTMLElement | null>;
  /**
   * Gets null when a pick leads nowhere, as pickRow answers for a disabled row.
   */
  readonly onStep: (step: MenuStep | null) => void;
}

/** The open menu, and beside it the submenu that is open. */
export function OpenMenu({ menu, state, bar, onStep }: OpenMenuProps) {
  // Once subItem is 0 or more, the main list is given -1 as its active row, so that only the
  // submenu asks for the focus.
  const { item, sub, subItem, keys } = state;
  const parent = sub === null ? undefined : menu.items[sub];
  const rowsOf = (isSub: boolean) => ({
    keys,
    onPick: (row: MenuEntry, at: number) => onStep(pickRow(state, row, at, isSub)),
    // hoverRow returns a bare state, so it is wrapped as a step here, while pickRow already
    // returns one.
    onHover: (row: MenuEntry, at: number) => onStep({ kind: "show", state: hoverRow(state, row, at, isSub) }),
  });
  return (
    <>
      <MenuList
        {...rowsOf(false)}
        label={parseAccelerator(menu.label).text}
        rows={menu.items}
        active={subItem < 0 ? item : -1}
        openRow={sub}
        bar={bar}
        place={() => underButton(bar.current!)}
      />
      {parent !== undefined && parent !== "separator" && parent.submenu && (
        <MenuList
          {...rowsOf(true)}
          key={sub}
          label={parseAccelerator(parent.label).text}
          rows={parent.submenu}
          active={subItem}
          openRow={null}
          bar={bar}
          place={(width) => besideRow(parent.id, width)}
        />
      )}
    </>
  );
}

/**
 * Relies on the open menu's button already carrying aria-expanded="true" when the list is placed.
 */
function underButton(bar: HTMLElement): { left: number; top: number } {
  const button = bar.querySelector('[aria-expanded="true"]')!;
  return { left: button.getBoundingClientRect().left, top: bottomOf(bar) };
}

function bottomOf(bar: HTMLElement): number {
  return bar.parentElement!.getBoundingClientRect().bottom;
}

/** Beside the row that it belongs to: on its right, or on its left where the window ends. */
function besideRow(id: string, width: number): { left: number; top: number } {
  // The row is found by the entry's id, which AppMenuRow writes to data-help. Without the escape,
  // a quote or backslash in an id would break the selector.
  const row = document.querySelector(`.app-menu [data-help="${CSS.escape(id)}"]`)!;
  const menu = row.closest(".app-menu")!.getBoundingClientRect();
  // With the menu's right edge at 300 and a width of 200, 508 fits in a window of 1000 but not in
  // one of 500, where the submenu goes to the left.
  const fits = menu.right + width + WINDOW_MARGIN <= window.innerWidth;
  return { left: fits ? menu.right : menu.left - width, top: row.getBoundingClientRect().top - 5 };
}

interface MenuListProps {
  readonly label: string;
  readonly rows: readonly MenuBarRow[];
  readonly active: number;
  readonly openRow: number | null;
  readonly keys: boolean;
  readonly bar: RefObject<HTMLElement | null>;
  /**
   * Called with the measured width once the list is shown; answers in window pixels, before zoom
   * is divided out.
   */
  readonly place: (width: number) => { readonly left: number; readonly top: number };
  readonly onPick: (row: MenuEntry, at: number) => void;
  readonly onHover: (row: MenuEntry, at: number) => void;
}

function MenuList({ label, rows, active, openRow, keys, bar, place, onPick, onHover }: MenuListProps) {
  const ref = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another label is another menu in the same element
  useLayoutEffect(() => {
    const element = ref.current!;
    // A closed popover has no size to measure, and showPopover throws on one that is already open,
    // as when the label changes in the same element.
    if (!element.matches(":popover-open")) element.showPopover();
    // The limit from the last placing would otherwise cap the height measured next.
    element.style.maxHeight = "";
    const { width, height } = element.getBoundingClientRect();
    const { left, top } = place(width);
    // A menu that is too long for the window scrolls. Over the bar it would keep the pointer from the other menus.
    const shownTop = Math.min(top, Math.max(bottomOf(bar.current!), window.innerHeight - WINDOW_MARGIN - height));
    // A style's pixels grow with the interface size, those of the window don't.
    const zoom = element.currentCSSZoom || 1;
    // A left of 900 with a width of 200 in a window of 1000 becomes 792, and at a zoom of 1.25 is
    // written as 633.6px. Zero wins last, so a menu wider than the window keeps its start in view.
    element.style.left = `${Math.max(0, Math.min(left, window.innerWidth - WINDOW_MARGIN - width)) / zoom}px`;
    element.style.top = `${shownTop / zoom}px`;
    element.style.maxHeight = `${(window.innerHeight - WINDOW_MARGIN - shownTop) / zoom}px`;
  }, [label]);
  // Stands after the placing effect because an element in a closed popover can't take the focus.
  // Separators are children too, so a row's index is also its child's index.
  useLayoutEffect(() => {
    if (active >= 0) (ref.current!.children[active] as HTMLElement).focus();
  }, [active]);
  return (
    <div
      ref={ref}
      popover="manual"
      role="menu"
      aria-label={label}
      className={classNames("pop menu app-menu", keys && "with-letters")}
      tabIndex={-1}
    >
      {rows.map((row, at) =>
        row === "separator" ? (
          // biome-ignore lint/suspicious/noArrayIndexKey: separators have nothing but their place
          <hr key={at} />
        ) : (
          <AppMenuRow
            key={row.id}
            entry={row}
            isActive={at === active}
            isOpen={at === openRow}
            onPick={() => onPick(row, at)}
            onHover={() => onHover(row, at)}
          />
        ),
      )}
    </div>
  );
}

import type { IconName } from "@app/model/tool-registry/icons";
import { type KeyboardEvent, type ReactNode, useRef } from "react";
import { moveFocus } from "../arrowKeys";
import { onFirstClick } from "../button/onFirstClick";
import { classNames } from "../classNames";
import { Icon } from "../Icon";
import { type PlaceRule, Popup, type PopupAnchor } from "../popup/Popup";

export interface MenuItem<Id extends string = string> {
  readonly id: Id;
  readonly label: string;
  readonly icon?: IconName;
  /** The key as shown, or a short value. */
  readonly hint?: string;
  /** A picture of what the row stands for, in place of a hint. */
  readonly face?: ReactNode;
  /** Given for rows that are on or off. */
  readonly checked?: boolean;
  /** One of a few, of which one is always on. */
  readonly radio?: boolean;
  readonly disabled?: boolean;
  /** Its tooltip: why it is disabled, say. */
  readonly help?: string;
  /** Destroys something. */
  readonly danger?: boolean;
}

/** Stands over the rows that follow it. */
export interface MenuHeading {
  readonly heading: string;
}

export type MenuRow<Id extends string = string> = MenuItem<Id> | MenuHeading | "separator";

interface MenuProps<Id extends string> {
  readonly label: string;
  readonly rows: readonly MenuRow<Id>[];
  readonly onPick: (id: Id) => void;
  readonly onClose: () => void;
  readonly anchor: PopupAnchor;
  readonly place?: PlaceRule;
}

/** More than these wouldn't fit under each other in a small window. */
const MOST_IN_COLUMN = 24;

const ROWS = "[role^='menuitem']:not(:disabled)";

/** An open menu. It closes before what was picked is done, so that the focus is back where it was by then. */
export function Menu<Id extends string>({ label, rows, onPick, onClose, anchor, place }: MenuProps<Id>) {
  const typed = useRef({ text: "", at: 0 });
  const pick = (id: Id) => {
    onClose();
    onPick(id);
  };
  const columnRows = rows.length > MOST_IN_COLUMN ? Math.ceil(rows.length / 2) : null;
  const onKeyDown = (event: KeyboardEvent<HTMLDivElement>) => {
    const items = [...event.currentTarget.querySelectorAll<HTMLElement>(ROWS)];
    if (event.key === "Tab") onClose();
    else if (!moveFocus(event, items, "down")) focusTyped(event, items, typed.current);
  };
  return (
    <Popup anchor={anchor} label={label} role="menu" onClose={onClose} className="menu" place={place}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it only listens to the keys of the menu's rows */}
      <div
        className={classNames(columnRows !== null && "columns")}
        style={columnRows === null ? undefined : { gridTemplateRows: `repeat(${columnRows}, auto)` }}
        onKeyDown={onKeyDown}
      >
        {rows.map((row, place) => {
          // biome-ignore lint/suspicious/noArrayIndexKey: separators have nothing but their place
          if (row === "separator") return <hr key={`line ${place}`} />;
          if (!("heading" in row)) return <MenuButtonRow key={row.id} row={row} onPick={() => pick(row.id)} />;
          return (
            <h3 key={row.heading} role="presentation">
              {row.heading}
            </h3>
          );
        })}
      </div>
    </Popup>
  );
}

/** A row by itself, for menus that hold more than rows. */
export function MenuButtonRow({ row, onPick }: { readonly row: MenuItem; readonly onPick: () => void }) {
  const { label, icon, hint, face, checked, radio, disabled, help, danger } = row;
  const shownIcon = checked ? "check" : icon;
  const checkedRole = radio ? "menuitemradio" : "menuitemcheckbox";
  const role = checked === undefined ? { role: "menuitem" } : { role: checkedRole, "aria-checked": checked };
  return (
    <button
      {...role}
      type="button"
      className={classNames(danger && "danger")}
      disabled={disabled}
      title={help}
      tabIndex={-1}
      // The second half of a double click belongs to what opened the menu, which may lie over it.
      onClick={onFirstClick(onPick)}
      // Not as it enters: a menu may open under a pointer that rests.
      onPointerMove={({ currentTarget }) => currentTarget.focus({ preventScroll: true })}
    >
      {shownIcon ? <Icon name={shownIcon} /> : <i />}
      <span>{label}</span>
      {hint ? <kbd>{hint}</kbd> : face}
    </button>
  );
}

const TYPING_PAUSE_MS = 700;

/** What was typed in an open menu, and when. */
export interface TypedInMenu {
  text: string;
  at: number;
}

/** Goes to the next row that begins with what is being typed. The letters choose no tool meanwhile. */
export function focusTyped(event: KeyboardEvent, items: readonly HTMLElement[], typed: TypedInMenu): void {
  if (event.key.length !== 1 || event.key === " " || event.ctrlKey || event.altKey || event.metaKey) return;
  event.stopPropagation();
  const letter = event.key.toLowerCase();
  const goesOn = event.timeStamp - typed.at < TYPING_PAUSE_MS && typed.text !== letter;
  typed.text = goesOn ? typed.text + letter : letter;
  typed.at = event.timeStamp;
  const from = items.indexOf(document.activeElement as HTMLElement) + (goesOn ? 0 : 1);
  const inTurn = [...items.slice(from), ...items.slice(0, from)];
  inTurn.find((item) => item.textContent.trim().toLowerCase().startsWith(typed.text))?.focus();
}

import type { IconName } from "@app/model/tool-registry/icons";
import { type KeyboardEvent, type MouseEvent, type ReactNode, useRef } from "react";
import { moveFocus } from "../arrowKeys";
import { onFirstClick } from "../button/onFirstClick";
import { Icon } from "../Icon";
import { SortHeading } from "./SortHeading";

export interface TableColumn {
  readonly text: string;
  /** Numbers stand at the right. */
  readonly numeric?: boolean;
  /** Only assistive technology is told it, as over the rows' menus. */
  readonly isUnseen?: boolean;
  /** Given where a press on the heading sorts the table. */
  readonly onSort?: () => void;
  /** Given for the column that the table is sorted by. */
  readonly direction?: "ascending" | "descending";
}

interface ListTableProps {
  readonly columns: readonly TableColumn[];
  /** Given where rows can be ticked: the box that ticks all of them. */
  readonly ticking?: Ticking;
  readonly children: ReactNode;
}

interface Ticking {
  readonly isOn: boolean;
  readonly onToggle: () => void;
}

/** A list of things with what is known of each. The arrow keys up and down go to the same control of the next row. */
export function ListTable({ columns, ticking, children }: ListTableProps) {
  const clicked = useRef<Element | null>(null);
  const rowOf = ({ target }: MouseEvent) => (target as Element).closest("tr");
  return (
    <table
      className="table list-table"
      onKeyDown={moveInColumn}
      onClick={(event) => {
        if (event.detail === 1) clicked.current = rowOf(event);
      }}
      onDoubleClickCapture={(event) => {
        // The first click may have opened a folder: then another row is under the pointer by now.
        if (rowOf(event) !== clicked.current) event.stopPropagation();
      }}
    >
      <thead>
        <tr>
          {ticking && (
            <th scope="col" className="box">
              <TickBox label="Select all" {...ticking} />
            </th>
          )}
          {columns.map(({ text, numeric, isUnseen, onSort, direction }) =>
            onSort ? (
              <SortHeading key={text} text={text} numeric={numeric} direction={direction} onSort={onSort} />
            ) : (
              <th key={text} scope="col" className={numeric ? "number" : undefined}>
                {isUnseen ? <span className="unseen">{text}</span> : text}
              </th>
            ),
          )}
        </tr>
      </thead>
      <tbody>{children}</tbody>
    </table>
  );
}

interface ListRowProps {
  readonly name: string;
  readonly icon?: IconName;
  readonly onOpen: () => void;
  readonly disabled?: boolean;
  /** What the pointer is told instead of the whole name: that it can't be opened here. */
  readonly hindrance?: string;
  readonly ticking?: Ticking;
  /** A small mark after the name. */
  readonly mark?: ReactNode;
  /** The cells of the other columns. */
  readonly children: ReactNode;
}

/** Its name opens it, and so does a double click on the rest. */
export function ListRow({ name, icon, onOpen, disabled, hindrance, ticking, mark, children }: ListRowProps) {
  const openFromRow = ({ target }: MouseEvent) => {
    const isPlain = target instanceof Element && !target.closest("button, input, [popover]");
    if (isPlain && !disabled) onOpen();
  };
  return (
    <tr aria-selected={ticking?.isOn} onDoubleClick={openFromRow}>
      {ticking && (
        <td className="box">
          <TickBox label={`Select ${name}`} {...ticking} />
        </td>
      )}
      <td className="name">
        <button
          type="button"
          className={hindrance ? "btn link quiet" : "btn link"}
          title={hindrance ?? name}
          disabled={disabled}
          onClick={onFirstClick(onOpen)}
        >
          {icon && <Icon name={icon} />}
          <span className="cut">{name}</span>
        </button>
        {mark}
      </td>
      {children}
    </tr>
  );
}

function TickBox({ label, isOn, onToggle }: Ticking & { readonly label: string }) {
  return <input type="checkbox" aria-label={label} checked={isOn} onChange={onToggle} />;
}

function moveInColumn(event: KeyboardEvent<HTMLTableElement>): void {
  const control = event.target as HTMLElement;
  const cell = control.closest("td");
  if (!cell || control.closest("[popover]") || (event.key !== "ArrowUp" && event.key !== "ArrowDown")) return;
  const cells = event.currentTarget.querySelectorAll(`tbody > tr > td:nth-child(${cell.cellIndex + 1})`);
  const controls = [...cells].flatMap((one) => one.querySelector<HTMLElement>("button:not(:disabled), input") ?? []);
  moveFocus(event, controls, "down");
}

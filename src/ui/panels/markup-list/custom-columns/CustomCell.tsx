/*
 * Draws one table cell for a user-defined column. Formula columns and fixed rows get plain text;
 * the others get an editor that suits the column's type. What the user enters passes through
 * coerceColumnValue before setCustomValue stores it. Enter moves the focus through the editors of
 * a column, found by the data-column attribute that each cell carries.
 */
import { setCustomValue, withCustomValue } from "@app/markuplist/table-model/customColumns";
import { parseIsoDate } from "@app/model/custom-columns/columnText";
import { COLUMN_LIMITS, type ColumnStore, type CustomColumn } from "@app/model/custom-columns/columnTypes";
import { coerceColumnValue, columnValueIn } from "@app/model/custom-columns/columnValues";
import { columnCellText } from "@app/model/custom-columns/formula/cellText";
import { isFixed, type MarkupRow } from "@app/model/markupRow";
import { showToast } from "@app/state/app-store/toasts";
import { Choice, openListByKey } from "@app/widgets/field/choices";
import { TypedField } from "@app/widgets/field/TypedField";
import type { KeyboardEvent } from "react";
import { DateCell } from "./dateFields";

interface CustomCellProps {
  readonly row: MarkupRow;
  readonly column: CustomColumn;
  readonly defs: ColumnStore;
}

/** A markup's value in one of the user's own columns, with its editor where the user may change it. */
export function CustomCell({ row, column, defs }: CustomCellProps) {
  const text = columnCellText(row, column, defs.columns, defs);
  const isNumeric = column.type === "number" || column.type === "formula";
  const isReadOnly = column.type === "formula" || isFixed(row);
  return (
    <td
      className={isNumeric ? "number" : undefined}
      title={column.type === "checkmark" ? undefined : text}
      data-column={column.id}
      onKeyDown={moveOnEnter}
    >
      {isReadOnly ? <span className="cut">{text}</span> : <CellEditor row={row} column={column} text={text} />}
    </td>
  );
}

interface CellEditorProps {
  readonly row: MarkupRow;
  readonly column: CustomColumn;
  readonly text: string;
}

function CellEditor({ row, column, text }: CellEditorProps) {
  const stored = columnValueIn(row.columns, column.id);
  // Every editor writes through here, so the input, be it a boolean, a date or typed text, is
  // converted for the column's type first.
  const write = (input: unknown) => setCustomValue(row.id, column.id, coerceColumnValue(column, input));
  switch (column.type) {
    case "checkmark":
      return (
        <input
          type="checkbox"
          aria-label={column.name}
          checked={stored === true}
          onChange={({ target }) => write(target.checked)}
        />
      );
    // The set drops doubles and keeps the order: options A and B with the text C give "", A, B, C.
    // The empty entry lets the user clear the cell.
    case "choice": {
      // A value that is no choice any more is still shown.
      const options = new Set(["", ...(column.options ?? []), text]);
      const choices = [...options].map((option) => ({ value: option, label: option }));
      return (
        <Choice small label={column.name} value={text} choices={choices} onChange={write} onKeyDown={openListByKey} />
      );
    }
    case "date":
      return <DateCell label={column.name} value={parseIsoDate(stored) ?? ""} onCommit={write} />;
    default:
      return (
        <TypedField
          small
          label={column.name}
          value={text}
          maxLength={COLUMN_LIMITS.text}
          inputMode={column.type === "number" ? "decimal" : undefined}
          read={(typed) => readableText(column, typed)}
          onCommit={(typed) => {
            // The text is what the cell displays. Leaving the field without a change must not
            // write that back over the stored value.
            if (typed !== text) write(typed);
          }}
          about={{
            id: row.id,
            // The typed text is trimmed and converted as for storing, on a copy of neither the row
            // nor the cell text but on the markup handed in.
            becomes: (markup, typed) => withCustomValue(markup, column.id, coerceColumnValue(column, typed.trim())),
          }}
        />
      );
  }
}

/** Null when it can't be read: what the cell held stays. */
function readableText(column: CustomColumn, typed: string): string | null {
  // Empty text is let through, so a cell can be cleared. If "3,5" can't be converted, the
  // digit-comma-digit test adds the advice on decimals.
  const text = typed.trim();
  if (!text || coerceColumnValue(column, text) !== null) return text;
  const advice = /\d,\d/.test(text) ? " Decimals take a point." : "";
  showToast(`${text} can't be read as a number.${advice}`, "error");
  return null;
}

/**
 * Serves both as the test for where Enter was pressed and as the search for the next editor, so
 * checkboxes and date fields neither start a move nor receive one.
 */
const TYPED_IN = "input:not([type='checkbox'], [type='date'])";

/** Enter goes down the column, Shift and Enter up. */
function moveOnEnter(event: KeyboardEvent<HTMLTableCellElement>): void {
  const editor = event.target as HTMLElement;
  // During composition, Enter confirms the characters of an input method and must not leave the
  // field.
  if (event.key !== "Enter" || event.nativeEvent.isComposing || !editor.matches(TYPED_IN)) return;
  const next = nextCellEditor(editor, event.shiftKey ? -1 : 1);
  if (next) next.focus();
  else editor.blur();
}

/** The editor of the same column in the nearest row that has one. */
function nextCellEditor(editor: HTMLElement, direction: 1 | -1): HTMLInputElement | null {
  const column = editor.closest<HTMLElement>("[data-column]")?.dataset.column ?? "";
  let row: Element | null = editor.closest("tr");
  while (row) {
    row = direction > 0 ? row.nextElementSibling : row.previousElementSibling;
    // A row whose cell is read-only has no match and is passed over. Past the last row, row
    // becomes null and the loop ends. The id is escaped because it stands inside a quoted
    // selector.
    const next = row?.querySelector<HTMLInputElement>(`[data-column="${CSS.escape(column)}"] ${TYPED_IN}`);
    if (next) return next;
  }
  return null;
}

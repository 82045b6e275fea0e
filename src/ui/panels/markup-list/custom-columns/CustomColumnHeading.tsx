/*
 * Draws the heading of a user-defined column, with its sort button, drag grip and filter fields. A
 * column can be moved by dropping its grip on another heading or with Alt and an arrow key. Both
 * ways work out a new column array and report it through onReorder. The heading keeps no state:
 * order, sorting and filter come in as props, and changes go out through callbacks.
 */
import { moveColumnBy, moveColumnTo } from "@app/markuplist/table-model/customColumns";
import type { SortDirection } from "@app/markuplist/table-model/sorting";
import { COLUMN_LIMITS, type ColumnCondition, type CustomColumn } from "@app/model/custom-columns/columnTypes";
import { Icon } from "@app/widgets/Icon";
import type { DragEvent, KeyboardEvent } from "react";
import { DateFilterField } from "./dateFields";

/** What a dragged heading carries: the id of its column. */
const COLUMN_DRAG = "application/x-quorvel-column";

interface CustomColumnHeadingProps {
  readonly column: CustomColumn;
  readonly columns: readonly CustomColumn[];
  /** What the formula counts in, where the list tells some rows in another unit. */
  readonly unitApart: string | null;
  readonly width: number;
  /**
   * Null when the list isn't sorted by this column.
   */
  readonly direction: SortDirection | null;
  readonly onSort: () => void;
  readonly condition: ColumnCondition;
  readonly onCondition: (condition: ColumnCondition) => void;
  readonly showsFilter: boolean;
  readonly onReorder: (columns: readonly CustomColumn[], movedId: string) => void;
}

/**
 * The values that aria-sort takes.
 */
const SORTS = { asc: "ascending", desc: "descending" } as const;

export function CustomColumnHeading({
  column,
  columns,
  unitApart,
  width,
  direction,
  onSort,
  condition,
  onCondition,
  showsFilter,
  onReorder,
}: CustomColumnHeadingProps) {
  const reorder = (moved: readonly CustomColumn[], movedId: string) => {
    // Compared by identity: a move that hands back the same array changed nothing and isn't
    // reported.
    if (moved !== columns) onReorder(moved, movedId);
  };
  // The browser allows a drop only where dragover was cancelled. The contents can't be read at
  // that point, only their types, so onDragOver looks for the type and the id is read here.
  const onDrop = (event: DragEvent) => {
    const movedId = event.dataTransfer.getData(COLUMN_DRAG);
    // Without an id this is some other drag, such as a file or text, and its default handling is
    // left alone.
    if (!movedId) return;
    event.preventDefault();
    reorder(moveColumnTo(columns, movedId, column.id), movedId);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Any other key gives 0 and is ignored, so Enter and Space still work the sort button.
    const step = event.key === "ArrowLeft" ? -1 : event.key === "ArrowRight" ? 1 : 0;
    if (!event.altKey || step === 0) return;
    // The same keys go to the former view.
    event.preventDefault();
    // Keeps the key from handlers further up the page as well.
    event.stopPropagation();
    reorder(moveColumnBy(columns, column.id, step), column.id);
  };
  const isNumeric = column.type === "number" || column.type === "formula";
  return (
    <th
      scope="col"
      className={isNumeric ? "number" : undefined}
      style={{ width }}
      data-column={column.id}
      title={column.type === "formula" ? `${column.formula}\n${measuredText(column.measuredIn)}` : undefined}
      aria-sort={direction ? SORTS[direction] : "none"}
      onDragOver={(event) => event.dataTransfer.types.includes(COLUMN_DRAG) && event.preventDefault()}
      onDrop={onDrop}
    >
      <span className="custom-heading">
        {/* biome-ignore lint/a11y/noStaticElementInteractions: for the pointer alone; the button beside it has keys */}
        <span
          className="grip"
          draggable
          title="Drag to move the column"
          onDragStart={({ dataTransfer }) => {
            // The id travels under the column's own drag type, which is what lets headings tell
            // this drag from others.
            dataTransfer.setData(COLUMN_DRAG, column.id);
            dataTransfer.effectAllowed = "move";
          }}
        >
          <Icon name="grip" />
        </span>
        <button
          type="button"
          className="cut"
          title="Sort. Alt+Left or Alt+Right moves the column."
          onClick={onSort}
          onKeyDown={onKeyDown}
        >
          {direction && <Icon name={direction === "asc" ? "up" : "down"} />}
          {column.name}
        </button>
        {unitApart && <span className="unit-apart">in {unitApart}</span>}
      </span>
      {showsFilter && <ColumnFilter column={column} condition={condition} onChange={onCondition} />}
    </th>
  );
}

/** The formula keeps its units when the sheet is told in others. */
export function measuredText(units: readonly string[] | undefined): string {
  // ["m", "ft"] gives "m, ft"; without a list of units, the text names those of each scale.
  return `{Measured} is in ${units?.join(", ") ?? "the units of each scale"}`;
}

interface ColumnFilterProps {
  readonly column: CustomColumn;
  readonly condition: ColumnCondition;
  readonly onChange: (condition: ColumnCondition) => void;
}

function ColumnFilter({ column: { name, type }, condition, onChange }: ColumnFilterProps) {
  if (type === "date") {
    // Each field replaces its own bound and copies the rest of the condition, so setting "to"
    // keeps "from".
    return (["from", "to"] as const).map((bound) => (
      <DateFilterField
        key={bound}
        label={`Filter ${name} ${bound}`}
        value={condition[bound] ?? ""}
        onChange={(date) => onChange({ ...condition, [bound]: date })}
      />
    ));
  }
  // Numbers and formulas get two fields for a range, and other types apart from dates get one text
  // field. The bounds are passed on as the typed text, not as numbers, so a half-typed value such
  // as "1." stays in the field.
  const isRange = type === "number" || type === "formula";
  const members = isRange ? (["from", "to"] as const) : (["text"] as const);
  return (
    <span className="bounds">
      {members.map((member) => (
        <input
          key={member}
          className="input small"
          aria-label={member === "text" ? `Filter by ${name.toLowerCase()}` : `Filter ${name} ${member}`}
          placeholder={member === "text" ? undefined : member}
          inputMode={isRange ? "decimal" : undefined}
          maxLength={COLUMN_LIMITS.text}
          autoComplete="off"
          value={condition[member] ?? ""}
          onChange={({ target }) => onChange({ ...condition, [member]: target.value })}
        />
      ))}
    </span>
  );
}

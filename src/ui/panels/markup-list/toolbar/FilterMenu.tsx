/*
 * Draws the filter button of the markup list and the popup behind it, in which rows are filtered
 * and columns are ticked. It holds no state: a control builds a whole new filter or view from the
 * one in the props and passes it to `onFilter` or `onView`. The caller has to store that and
 * render again, or the control shows its old value.
 */
import { ALWAYS_SHOWN_COLUMNS, MARKUP_LIST_COLUMNS } from "@app/markuplist/table-model/listColumns";
import { type MarkupListView, toggleHiddenColumn } from "@app/markuplist/table-model/storedList";
import {
  CHANGED_WITHIN_CHOICES,
  NO_LIST_FILTER,
  type TableFilter,
  tableFilterCount,
} from "@app/markuplist/table-model/tableFilters";
import type { MarkupRow } from "@app/model/markupRow";
import { filterStatus, statusesToFilter } from "@app/model/review-statuses/filterStatuses";
import { Button } from "@app/widgets/button/Button";
import { CheckRow, Choice } from "@app/widgets/field/choices";
import { PopupButton } from "@app/widgets/popup/PopupButton";
import { Pill } from "@app/widgets/status";

interface FilterMenuProps {
  /**
   * Needed only for the status chips, which `statusesToFilter` works out from these rows and the
   * statuses already chosen.
   */
  readonly markups: readonly MarkupRow[];
  /**
   * Its `withinDays` is null for no limit. The choice field shows that as 0, and `days || null`
   * turns 0 back into null, so a limit of 0 days can't be expressed.
   */
  readonly filter: TableFilter;
  /**
   * Gets the complete filter, made by replacing one field of the filter last rendered. Two calls
   * before the next render would both start from the same filter, and the second would undo the
   * first.
   */
  readonly onFilter: (filter: TableFilter) => void;
  /** How many custom columns are filtered. */
  readonly customCount: number;
  /** Clears the filter and those of the custom columns. */
  readonly onClear: () => void;
  /**
   * `hidden` names the columns that are not drawn, so a tick means that the id is absent from it.
   * A column that `hidden` doesn't mention is therefore ticked.
   */
  readonly view: MarkupListView;
  readonly onView: (view: MarkupListView) => void;
}

export function FilterMenu({ markups, filter, onFilter, customCount, onClear, view, onView }: FilterMenuProps) {
  // Drives the badge, the pressed look and the spoken label: 2 from the filter and 1 custom column
  // show as 3, and at 0 there is no badge. The button that clears also compares `query` by itself,
  // so a query is enough to enable it while the count is 0.
  const count = tableFilterCount(filter) + customCount;
  return (
    <PopupButton
      popup="table-filter"
      title="Filter and columns"
      className="list-filter"
      icon="filter"
      label={count > 0 ? `Filter, ${count} on` : "Filter"}
      help="Filter and columns"
      word="Filter"
      face={count > 0 ? <span className="badge">{count}</span> : undefined}
      pressed={count > 0}
    >
      <div className="sets">
        <StatusSet
          markups={markups}
          statuses={filter.statuses}
          onChange={(statuses) => onFilter({ ...filter, statuses })}
        />
        <fieldset>
          <legend>Show</legend>
          <CheckRow
            label="Measurements only"
            value={filter.measuredOnly}
            onChange={(measuredOnly) => onFilter({ ...filter, measuredOnly })}
          />
          <Choice
            label="Changed within"
            value={filter.withinDays ?? 0}
            choices={CHANGED_WITHIN_CHOICES.map(({ days, label }) => ({
              value: days ?? 0,
              label: `Changed ${days === null ? "" : "in the "}${label.toLowerCase()}`,
            }))}
            onChange={(days) => onFilter({ ...filter, withinDays: days || null })}
          />
        </fieldset>
        <fieldset>
          <legend>Columns</legend>
          <div className="column-ticks">
            {MARKUP_LIST_COLUMNS.map(({ id, heading }) => (
              <CheckRow
                key={id}
                label={heading}
                value={!view.hidden.includes(id)}
                disabled={ALWAYS_SHOWN_COLUMNS.has(id)}
                onChange={() => onView(toggleHiddenColumn(view, id))}
              />
            ))}
          </div>
          <CheckRow
            label="Filter under each heading"
            value={view.columnFilters}
            onChange={(columnFilters) => onView({ ...view, columnFilters })}
          />
        </fieldset>
        <Button disabled={count === 0 && filter.query === NO_LIST_FILTER.query} onClick={onClear}>
          Clear filters
        </Button>
      </div>
    </PopupButton>
  );
}

interface StatusSetProps {
  readonly markups: readonly MarkupRow[];
  readonly statuses: readonly string[];
  readonly onChange: (statuses: readonly string[]) => void;
}

function StatusSet({ markups, statuses, onChange }: StatusSetProps) {
  return (
    <fieldset>
      <legend>Status</legend>
      <div className="chips">
        {statusesToFilter(markups, statuses).map((status) => {
          // A status that `filterStatus` doesn't know still gets a chip, with its raw value as the
          // text and no tone.
          const { name = status, tone = "none" } = filterStatus(status) ?? {};
          const isChosen = statuses.includes(status);
          // The pressed status is taken out first and put back at the end only if it wasn't
          // chosen, so it can't be in the list twice. With A and B chosen, pressing B leaves A,
          // and pressing C gives A, B, C.
          const others = statuses.filter((other) => other !== status);
          return (
            <Pill
              key={status}
              text={name}
              tone={tone}
              pressed={isChosen}
              onClick={() => onChange(isChosen ? others : [...others, status])}
            />
          );
        })}
      </div>
    </fieldset>
  );
}

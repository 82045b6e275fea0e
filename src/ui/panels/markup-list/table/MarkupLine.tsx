/*
 * Draws one markup as a table row, with a cell for every column it is given and then the custom
 * ones. A lookup from column id to a drawing function picks the content, and small helpers handle
 * short texts, measured values, the status and the reactions. The row keeps no state: selection
 * and tab stop come in as props, and a status change goes out as a command with the markup's id.
 * Being memoised, the line is drawn again only when a prop changes.
 */
import { setMarkupStatus } from "@app/commands/markup-and-view/markups";
import { reactionSummary } from "@app/markuplist/comments/reactionSummary";
import { type ListColumn, type ListColumnId, listCellText, shownDate } from "@app/markuplist/table-model/listColumns";
import type { ColumnStore } from "@app/model/custom-columns/columnTypes";
import type { MarkupMeasurement, MarkupRow } from "@app/model/markupRow";
import {
  arcDetailText,
  areaDetailText,
  lengthDetailText,
  riseText,
  volumeDetailText,
} from "@app/model/measuring/quantity-units/quantityTexts";
import { reviewStatusSet } from "@app/model/review-statuses/statusSets";
import { statusTone } from "@app/model/review-statuses/statusTone";
import { countText } from "@app/model/wording";
import { markupIcon } from "@app/ui/panels/comments/markupIcon";
import { classNames } from "@app/widgets/classNames";
import { Swatch } from "@app/widgets/colour-picker/Swatch";
import { Choice, openListByKey } from "@app/widgets/field/choices";
import { Icon } from "@app/widgets/Icon";
import { Pill, StatusDot } from "@app/widgets/status";
import { MARKUP_TYPE_NAMES, REVIEW_STATUS_NAMES, REVIEW_STATUSES } from "@quorvel/annotations/model/markupRecord";
import { memo, type ReactNode } from "react";
import { CustomCell } from "../custom-columns/CustomCell";

interface MarkupLineProps {
  readonly row: MarkupRow;
  /** Its place among the lines. */
  readonly at: number;
  readonly columns: readonly ListColumn[];
  readonly defs: ColumnStore;
  readonly isSelected: boolean;
  /**
   * Gives `tabIndex` 0 instead of -1; a line without it can be focused by script but is passed
   * over by the Tab key.
   */
  readonly isTabStop: boolean;
}

/** A markup in the list. The table listens for all its lines. */
export const MarkupLine = memo(function MarkupLine({ row, at, columns, defs, isSelected, isTabStop }: MarkupLineProps) {
  return (
    <tr
      data-at={at}
      aria-label={heardText(row, columns)}
      aria-rowindex={at + 1}
      aria-selected={isSelected}
      tabIndex={isTabStop ? 0 : -1}
    >
      {columns.map(({ id, numeric }) => (
        <td key={id} className={classNames(numeric && "number", id === "value" && "measured")}>
          {cells[id](row)}
        </td>
      ))}
      {defs.columns.map((column) => (
        <CustomCell key={column.id} row={row} column={column} defs={defs} />
      ))}
    </tr>
  );
});

/** For who comes to the line by keys: browsers give it no name of its own. */
function heardText(row: MarkupRow, columns: readonly ListColumn[]): string {
  // Numeric columns get their heading, because a bare number says little when heard: 3 under the
  // heading "Page" becomes "Page 3". Empty cells give empty text and drop out below. Custom
  // columns are not part of the name.
  const texts = columns.map(({ id, heading, numeric }) => {
    const text = listCellText(row, id);
    return text && numeric ? `${heading} ${text}` : text;
  });
  return texts.filter(Boolean).join(", ");
}

/**
 * The mapped type asks for an entry per column id, so a new id without a cell fails to compile.
 */
const cells: { readonly [column in ListColumnId]: (row: MarkupRow) => ReactNode } = {
  kind: typeCell,
  comment: (row) => twoLines(listCellText(row, "comment")),
  subject: ({ subject }) => twoLines(subject),
  page: ({ page }) => page,
  author: ({ author }) => oneLine(author),
  date: (row) => <time dateTime={listCellText(row, "date")}>{shownDate(row)}</time>,
  status: statusCell,
  // `hiddenByLayer` wins over `layer` when both are set.
  layer: ({ hiddenByLayer, layer }) => oneLine(hiddenByLayer ?? layer),
  color: (row) => {
    const name = listCellText(row, "color");
    return (
      <span className="cell">
        <Swatch colour={row.color} label={name} />
        {name}
      </span>
    );
  },
  // A markup without a measurement leaves the cell empty.
  value: ({ measurement }) => measurement && measuredCell(measurement),
  replies: (row) => listCellText(row, "replies"),
  reactions: reactionsCell,
};

/**
 * Empty text is returned as it is, without a span. The title repeats the full text for when the
 * lines are cut short.
 */
function twoLines(text: string): ReactNode {
  return (
    text && (
      <span className="two-lines" title={text}>
        {text}
      </span>
    )
  );
}

function oneLine(text: string): ReactNode {
  return (
    <span className="one-line" title={text}>
      {text}
    </span>
  );
}

function typeCell({ kind, color, layerHidden }: MarkupRow): ReactNode {
  const name = MARKUP_TYPE_NAMES[kind];
  return (
    <span className="cell" title={name}>
      <Icon name={markupIcon(kind)} colour={color} />
      <span className="kind">{name}</span>
      {layerHidden && (
        <span role="img" aria-label="Hidden by a layer" title="Hidden by a layer">
          <Icon name="eyeOff" />
        </span>
      )}
    </span>
  );
}

/**
 * Built once when the module loads, as it is the same for each line.
 */
const STATUS_CHOICES = REVIEW_STATUSES.map((status) => ({ value: status, label: REVIEW_STATUS_NAMES[status] }));

/**
 * The review status can be changed here; custom ones are only shown, one pill per set. A row
 * without custom statuses falls back to an empty list.
 */
function statusCell({ id, kind, subject, status, customStatus = [] }: MarkupRow): ReactNode {
  return (
    <>
      <span className="cell">
        <StatusDot tone={statusTone(reviewStatusSet.id, REVIEW_STATUS_NAMES[status])} />
        <Choice
          small
          label={`Status of ${subject || MARKUP_TYPE_NAMES[kind]}`}
          value={status}
          choices={STATUS_CHOICES}
          onChange={(next) => setMarkupStatus(id, next)}
          onKeyDown={openListByKey} // each status stays in the markup's history
        />
      </span>
      {customStatus.map(({ set, setName, value }) => (
        <Pill key={set} text={value} tone={statusTone(set, value)} help={`${setName}: ${value}`} />
      ))}
    </>
  );
}

function measuredCell(measurement: MarkupMeasurement): ReactNode {
  // Serves as the first detail and, when there is one, as the tooltip instead of the displayed
  // value.
  const rise = riseText(measurement);
  // Empty texts are filtered out, so only details that say something get a span.
  const details = [
    rise,
    areaDetailText(measurement),
    lengthDetailText(measurement),
    arcDetailText(measurement),
    volumeDetailText(measurement.thickness),
  ].filter(Boolean);
  return (
    <>
      <span className="one-line" title={rise || measurement.display}>
        {measurement.display}
      </span>
      {details.map((text) => (
        <span key={text} className="detail" title={text}>
          {text}
        </span>
      ))}
    </>
  );
}

function reactionsCell(row: MarkupRow): ReactNode {
  // Without a summary the cell stays empty. With one, the label gives the total in words in place
  // of the symbol and number.
  const summary = reactionSummary(row);
  return (
    summary && (
      <span role="img" title="Reactions" aria-label={countText(summary.total, "reaction")}>
        {summary.top} {summary.total}
      </span>
    )
  );
}

/*
 * Draws measurement totals as a table in which a total that was made from groups opens into a line
 * for each part. The rows and the set of open keys are flattened into one list of entries, the row
 * window chooses which of them to draw, and windowRows hands those to drawEntry. Opening or
 * closing changes just the set; the entries, their count and the window follow from it. Keys tie
 * open totals and the focus to their lines, so both survive a change of the rows.
 */
import { extraTotalTexts, summaryTotalText } from "@app/markuplist/table-model/totalTexts";
import { fromGroupsText, type MeasurementTotalRow, type TotalPart } from "@app/model/measuring/rules/totals";
import { useMemo, useRef, useState } from "react";
import { useRowWindow } from "./useRowWindow";
import { windowRows } from "./windowRows";

/**
 * Rows must differ in at least one of these four, as the key decides which total opens, has the
 * focus and is redrawn. Wall, Area, 1:50 and m² give Wall|Area|1:50|m².
 */
function keyOf({ subject, measureLabel, scale, unit }: MeasurementTotalRow): string {
  return [subject, measureLabel, scale, unit].join("|");
}

/** A total, or one of the groups that it was made from. */
interface SummaryEntry {
  readonly key: string;
  /**
   * For a part, the total it belongs to, which supplies the measure label.
   */
  readonly row: MeasurementTotalRow;
  /**
   * Set for a part alone; drawEntry chooses the kind of line by it.
   */
  readonly part?: TotalPart;
}

/**
 * Parts come right after their total. Totals A and B, with A open and made from two parts, give
 * four entries: A, its two parts, then B.
 */
function entriesOf(rows: readonly MeasurementTotalRow[], open: ReadonlySet<string>): readonly SummaryEntry[] {
  return rows.flatMap((row) => {
    const key = keyOf(row);
    // An open key whose row has no parts adds nothing, and neither does one whose row is gone.
    const parts = open.has(key) ? (row.parts ?? []) : [];
    return [{ key, row }, ...parts.map((part) => ({ key: `${key}|${part.scale}|${part.unit}`, row, part }))];
  });
}

/** What the whole drawing measures, by subject. Of thousands of subjects only those near the scrolled place are drawn. */
export function SummaryTable({ rows }: { readonly rows: readonly MeasurementTotalRow[] }) {
  const box = useRef<HTMLDivElement>(null);
  const [open, setOpen] = useState<ReadonlySet<string>>(new Set());
  const [focusedKey, setFocusedKey] = useState<string | null>(null);
  const entries = useMemo(() => entriesOf(rows, open), [rows, open]);
  // Closing a total can take away the focused part; the index is then -1 and goes to the window as
  // null.
  const focused = focusedKey === null ? -1 : entries.findIndex(({ key }) => key === focusedKey);
  const view = useRowWindow(box, entries.length, focused < 0 ? null : focused);
  const toggle = (key: string) => {
    // A copy, since React skips the render when it gets the same set again.
    const next = new Set(open);
    // delete tells whether the key was there: if so the total is now closed, if not it is added.
    if (!next.delete(key)) next.add(key);
    setOpen(next);
  };
  const drawEntry = ({ key, row, part }: SummaryEntry, at: number) =>
    part ? (
      <PartLine key={key} at={at} part={part} measureLabel={row.measureLabel} />
    ) : (
      <SummaryLine key={key} at={at} row={row} isOpen={open.has(key)} onToggle={() => toggle(key)} />
    );
  return (
    <div ref={box} className="body">
      <table className="table summary" aria-label="Measurement summary" aria-rowcount={entries.length}>
        <thead>
          <tr>
            <th scope="col">Subject</th>
            <th scope="col" className="measure">
              Measurement
            </th>
            <th scope="col" className="scale">
              Scale
            </th>
            <th scope="col" className="number items">
              Items
            </th>
            <th scope="col" className="number total">
              Total
            </th>
          </tr>
        </thead>
        <tbody
          onFocus={({ target }) => {
            // The focus may be on the button in a row, so the row around it is looked up. Without
            // one, -1 finds no entry and the key becomes null.
            const at = Number(target.closest<HTMLElement>("tr[data-at]")?.dataset.at ?? -1);
            setFocusedKey(entries[at]?.key ?? null);
          }}
          onBlur={() => setFocusedKey(null)}
        >
          {windowRows(view, entries, 5, drawEntry)}
        </tbody>
      </table>
    </div>
  );
}

interface SummaryLineProps {
  /** Its place among the lines. */
  readonly at: number;
  readonly row: MeasurementTotalRow;
  readonly isOpen: boolean;
  readonly onToggle: () => void;
}

/**
 * data-at counts from zero and must match the entry's index, because the row window finds and
 * measures rows by it. aria-rowindex counts from one, so the first line has 0 and 1.
 */
function SummaryLine({ at, row, isOpen, onToggle }: SummaryLineProps) {
  // Decides the scale cell: with a text it becomes the button that opens the parts, without one it
  // shows the scale itself.
  const groups = fromGroupsText(row);
  return (
    <tr data-at={at} aria-rowindex={at + 1}>
      <td>
        {row.subject}
        {row.reason && <span className="detail">Separate row: {row.reason}</span>}
      </td>
      <td>{row.measureLabel}</td>
      <td>
        {groups ? (
          <button
            type="button"
            className="btn link"
            aria-label={`${groups} for ${row.subject}`}
            aria-expanded={isOpen}
            onClick={onToggle}
          >
            {groups}
          </button>
        ) : (
          row.scale || "None"
        )}
      </td>
      <td className="number">{row.count}</td>
      <td className="number measured">
        {summaryTotalText(row, row.measureLabel)}
        {extraTotalTexts(row).map((text) => (
          <span key={text} className="detail">
            {text}
          </span>
        ))}
      </td>
    </tr>
  );
}

interface PartLineProps {
  readonly at: number;
  readonly part: TotalPart;
  readonly measureLabel: string;
}

/**
 * The first cell spans two columns, so the share stands under Scale and the count under Items. A
 * share of 0.254 shows as 25%, and one that isn't finite leaves its cell empty.
 */
function PartLine({ at, part, measureLabel }: PartLineProps) {
  return (
    <tr className="part" data-at={at} aria-rowindex={at + 1}>
      <td colSpan={2}>
        {part.scale || "No scale"}, {part.unit}
      </td>
      <td>{Number.isFinite(part.share) && `${Math.round(100 * part.share)}%`}</td>
      <td className="number">{part.count}</td>
      <td className="number">{summaryTotalText(part, measureLabel)}</td>
    </tr>
  );
}

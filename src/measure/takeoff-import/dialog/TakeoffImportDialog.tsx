/*
 * Lets the user choose a report, say what its columns hold, and see what would be imported before
 * anything is added to the drawing. A picked file is read into the report state, together with a
 * mapping of its columns. usePlan works out the plan from that state, the chosen source and the
 * drawing in the store, so each change of a column or source gives a new preview. The button hands
 * the plan on show to addQuantities.
 */
import { countText } from "@app/model/wording";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { DialogButtons } from "@app/widgets/dialog-shell/DialogButtons";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { Notice } from "@app/widgets/notices";
import { useMemo, useRef, useState } from "react";
import {
  readImportedQuantities,
  type TakeoffSource,
  takeoffDimensions,
  takeoffQuantityText,
} from "../report/importedQuantities";
import { importedKeys, importTakeoffRows, type TakeoffPlan } from "../report/importTakeoff";
import {
  type TakeoffFile,
  type TakeoffMapping,
  type TakeoffRole,
  takeoffRoles,
  withRole,
} from "../report/takeoffColumns";
import { takeoffTargetUnits } from "../report/takeoffUnits";
import { addQuantities } from "./addQuantities";
import { readReport } from "./readReport";
import "./takeoffImport.css";

/**
 * Wider than the formats the hint says are read. A project file can be picked, too, so that it
 * reaches readReport, and if it is refused, the user sees the reason.
 */
const ACCEPTED = ".csv,.xlsx,.xml,text/csv,.txt,.ost,.osp,.psx,.xls";
const SAMPLE_ROWS = 4;
const SHOWN_SKIPPED = 8;
/**
 * Far more than for skipped rows, since these are imported all the same, though without a page of
 * their own.
 */
const SHOWN_UNPLACED = 500;

const SOURCES: readonly { readonly value: TakeoffSource; readonly label: string }[] = [
  { value: "planswift", label: "PlanSwift (report exported to CSV)" },
  { value: "ost", label: "On-Screen Takeoff (File > Export > To Takeoff File)" },
];
/**
 * Object.entries gives its keys as plain strings, hence the cast. The choices stand in the order
 * of takeoffRoles.
 */
const ROLES = Object.entries(takeoffRoles).map(([value, label]) => ({ value: value as TakeoffRole, label }));

/**
 * The mapping starts as the one read with the file and then follows the user's choices. The one
 * inside the file stays as it was, so use this one for the plan.
 */
interface Report {
  readonly name: string;
  readonly file: TakeoffFile;
  readonly mapping: TakeoffMapping;
}

/** Brings the quantities of a take-off program's report into the drawing, as numbers. */
export function TakeoffImportDialog({ onClose }: { readonly onClose: () => void }) {
  const [source, setSource] = useState<TakeoffSource>("planswift");
  const [report, setReport] = useState<Report | null>(null);
  const [error, setError] = useState<string | null>(null);
  // A ref and not state, because pick looks at it again after waiting. A state value would still
  // be the one from the render in which pick was made.
  const picked = useRef<File | null>(null);
  const plan = usePlan(report, source);
  const pick = async (file: File | undefined) => {
    // Closing the file picker without a choice gives no file; the report on show then stays.
    if (!file) return;
    picked.current = file;
    const read = await readReport(file);
    if (picked.current !== file) return; // another file was chosen meanwhile
    // A file that can't be read also clears the report before it. The plan becomes null with it,
    // so the button can't import rows of the old file while the error is shown.
    setReport(read.ok ? { name: file.name, file: read.file, mapping: read.file.mapping } : null);
    setError(read.ok ? null : read.reason);
  };
  // The button needs a plan with at least one row. The dialog closes only when addQuantities
  // reports success; otherwise it stays open with the report and the chosen columns intact.
  return (
    <DialogShell
      wide
      title="Import takeoff quantities"
      onClose={onClose}
      footer={
        <DialogButtons
          onCancel={onClose}
          disabled={!plan || plan.rows.length === 0}
          onClick={() => plan && addQuantities(plan) && onClose()}
        >
          {plan ? `Import ${countText(plan.rows.length, "row")}` : "Import"}
        </DialogButtons>
      }
    >
      <div className="takeoff-import">
        <Field label="Exported from">
          <Choice label="Exported from" value={source} choices={SOURCES} onChange={setSource} />
        </Field>
        <Field
          label="CSV or Excel file"
          hint="Only a report you exported yourself is read (CSV, Excel .xlsx first sheet, or Excel's XML Spreadsheet 2003 .xml), never the program's own project file (.OST, .OSP, .psx). A row's measurements come in as numbers with their page: nothing is drawn, and the Quantities panel lists them apart from what is measured here."
        >
          <input
            className="input"
            type="file"
            accept={ACCEPTED}
            onClick={({ currentTarget }) => {
              currentTarget.value = ""; // so that the same file can be picked again, saved anew
            }}
            onChange={(event) => void pick(event.target.files?.[0])}
          />
        </Field>
        {error && <Notice tone="error" text={error} />}
        {report && (
          <Columns report={report} source={source} onChange={(mapping) => setReport({ ...report, mapping })} />
        )}
        {plan && <Preview plan={plan} />}
      </div>
    </DialogShell>
  );
}

/** Null until the drawing's own markups were read, too: they tell what was imported before. */
function usePlan(report: Report | null, source: TakeoffSource): TakeoffPlan | null {
  const areAwaited = useAppStore((state) => state.areMarkupsAwaited);
  const markups = useAppStore((state) => state.markups);
  const scales = useAppStore((state) => state.scales);
  const pageCount = useAppStore(({ doc }) => doc.pages.length);
  // The plan depends on the drawing as much as on the file. If markups, scales or the number of
  // pages change while the dialog is open, it is worked out anew.
  return useMemo(() => {
    // With markups still to come, rows imported earlier would be missing from the existing keys
    // and could pass for new ones.
    if (!report || areAwaited) return null;
    const existing = importedKeys(readImportedQuantities(markups));
    const { file, mapping } = report;
    return importTakeoffRows(file, { source, mapping, pageCount, target: takeoffTargetUnits(scales), existing });
  }, [report, source, markups, scales, pageCount, areAwaited]);
}

interface ColumnsProps {
  readonly report: Report;
  readonly source: TakeoffSource;
  readonly onChange: (mapping: TakeoffMapping) => void;
}

/**
 * Shows the first few rows under a choice of role for each column. It keeps no state: a choice
 * makes a new mapping with withRole and hands it up, and the new roles come back through the
 * report.
 */
function Columns({ report: { name, file, mapping }, source, onChange }: ColumnsProps) {
  const { header, headerLine, rows } = file;
  const none = source === "ost" ? ": no header row (On-Screen Takeoff's export has none)" : ": no header row";
  // Row 1 reads as "the first row", while a header further down is told by its number, as in "row
  // 3 names the columns". Used only when there is a header.
  const named = headerLine === 1 ? ": the first row names the columns" : `: row ${headerLine} names the columns`;
  return (
    <section>
      <p>{`${name}${header ? named : none}. Say what each column is.`}</p>
      <div className="columns">
        <table className="table" aria-label="Columns">
          <thead>
            <tr>
              {mapping.map((role, column) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: columns are known by their place
                <th key={column} scope="col">
                  <Choice
                    small
                    label={`Column ${column + 1}`}
                    value={role}
                    choices={ROLES}
                    onChange={(chosen) => onChange(withRole(mapping, column, chosen))}
                  />
                  {header && <span className="heading">{header[column]}</span>}
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {rows.slice(0, SAMPLE_ROWS).map(({ line, cells }) => (
              <tr key={line}>
                {mapping.map((_, column) => (
                  // biome-ignore lint/suspicious/noArrayIndexKey: columns are known by their place
                  <td key={column} title={cells[column]}>
                    {cells[column]}
                  </td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      </div>
    </section>
  );
}

/**
 * Unplaced rows are part of the plan's rows and so are counted on the import button; skipped rows
 * are a list apart and aren't. The section is a polite live region, so a screen reader tells the
 * new result after a column was changed.
 */
function Preview({ plan: { message, totals, rows, skipped } }: { readonly plan: TakeoffPlan }) {
  const unplaced = rows.filter(({ page }) => page === null);
  return (
    <section aria-live="polite">
      <p>
        <strong>{message}</strong>
      </p>
      <ul>
        {totals.map(({ type, unit, total, rows: count }) => (
          <li key={`${type} ${unit}`}>
            {`${takeoffDimensions[type]}: ${takeoffQuantityText(type, total)} ${unit} (${countText(count, "row")})`}
          </li>
        ))}
      </ul>
      <RowList
        title="Unplaced"
        limit={SHOWN_UNPLACED}
        rows={unplaced.map(({ line, label, type, quantity, unit, reason }) => ({
          line,
          text: `${label}: ${takeoffQuantityText(type, quantity)} ${unit} (${reason}). Kept as a number on page 1.`,
        }))}
      />
      <RowList
        title="Skipped"
        limit={SHOWN_SKIPPED}
        rows={skipped.map(({ line, reason }) => ({ line, text: `Line ${line}: ${reason}` }))}
      />
    </section>
  );
}

/**
 * The line serves as the key of its list entry, so it should occur once in a list.
 */
interface RowListProps {
  readonly title: string;
  readonly rows: readonly { readonly line: number; readonly text: string }[];
  readonly limit: number;
}

/**
 * The title gives the full number even when the list is cut: 520 rows with a limit of 500 show 500
 * and then "and 20 more". An empty list shows nothing, not even its title.
 */
function RowList({ title, rows, limit }: RowListProps) {
  if (rows.length === 0) return null;
  return (
    <>
      <p>{`${title} (${rows.length})`}</p>
      <ul className="rows">
        {rows.slice(0, limit).map(({ line, text }) => (
          <li key={line}>{text}</li>
        ))}
        {rows.length > limit && <li>{`and ${rows.length - limit} more`}</li>}
      </ul>
    </>
  );
}

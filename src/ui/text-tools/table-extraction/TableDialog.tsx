/*
 * Shows the table that was read from a box on a page, lets its grid be corrected and hands its
 * cells to the two file writers. The state comes from `tableStore`, which the reader fills.
 * Changing the grid or ticking the header box only writes to that store; the rows are then worked
 * out anew from words and grid, so the cells shown, the counts and the saved files agree. Closing
 * goes through `closeTable`, which also aborts a reading that still runs.
 */
import "./table.css";
import { countText } from "@app/model/wording";
import { useStore } from "@app/state/useStore";
import { Button } from "@app/widgets/button/Button";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { CheckRow } from "@app/widgets/field/choices";
import { Empty, Notice } from "@app/widgets/notices";
import { useMemo } from "react";
import { GridPreview } from "./GridPreview";
import { closeTable } from "./readTable";
import { type TableRows, tableRows } from "./tableCells";
import { saveTableAsCsv, saveTableAsXlsx } from "./tableFiles";
import { tableStore } from "./tableStore";

/**
 * Cuts only what is drawn: of a table with 200 rows 60 are shown, while the count in the footer
 * and the saved files take all 200.
 */
const SHOWN_ROWS = 60;
const NO_ROWS: TableRows = [];

/** Turns a table on a page into a spreadsheet. */
export function TableDialog() {
  const { busy, error, page, region, words, grid, header, scanned } = useStore(tableStore, (state) => state);
  // `useMemo` compares by identity, so a changed grid has to arrive as a new object; one altered
  // in place would leave the old cells standing.
  const rows = useMemo(() => (grid ? tableRows(words, grid) : NO_ROWS), [words, grid]);
  // Guards `rows[0]!` in the footer, too: a table whose cells are all blank comes back as an empty
  // array, even though there is a grid.
  const isEmpty = rows.length === 0;
  return (
    <DialogShell
      wide
      title="Table to spreadsheet"
      onClose={closeTable}
      holdsBackdrop
      footer={
        <>
          {!isEmpty && (
            <span className="quiet">
              {countText(rows.length, "row")}, {countText(rows[0]!.length, "column")}
              {scanned && " (read by OCR)"}
            </span>
          )}
          <span className="fill" />
          <Button onClick={closeTable}>Close</Button>
          <Button disabled={isEmpty} onClick={() => void saveTableAsCsv(rows, page)}>
            CSV
          </Button>
          <Button kind="primary" disabled={isEmpty} onClick={() => void saveTableAsXlsx(rows, header, page)}>
            Excel
          </Button>
        </>
      }
    >
      <div className="table-extraction">
        {error && <Notice tone="error" text={error} />}
        {busy && <Empty text={scanned ? "Reading the scan..." : "Reading the table..."} />}
        {region && grid && (
          <>
            <GridPreview
              region={region}
              words={words}
              grid={grid}
              onChange={(changed) => tableStore.set({ grid: changed })}
            />
            <CheckRow
              label="First row is the header"
              value={header}
              onChange={(value) => tableStore.set({ header: value })}
            />
            <Cells rows={rows} header={header} />
          </>
        )}
      </div>
    </DialogShell>
  );
}

function Cells({ rows, header }: { readonly rows: TableRows; readonly header: boolean }) {
  return (
    <div className="cells">
      <table aria-label="Table">
        <tbody>
          {rows.slice(0, SHOWN_ROWS).map((row, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: rows and cells have nothing but their places
            <tr key={at}>
              {row.map((text, column) =>
                header && at === 0 ? (
                  // biome-ignore lint/suspicious/noArrayIndexKey: the same
                  <th key={column} scope="col">
                    {text}
                  </th>
                ) : (
                  // biome-ignore lint/suspicious/noArrayIndexKey: the same
                  <td key={column}>{text}</td>
                ),
              )}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

import type { ReactElement } from "react";
import type { RowWindowView } from "./useRowWindow";

/**
 * The rows of a long table that are drawn, with room for the others. They are one flat list, in which rows never pass
 * each other: one that is moved or made anew would lose the focus.
 */
export function windowRows<Row>(
  { segments, rowHeight }: Pick<RowWindowView, "segments" | "rowHeight">,
  rows: readonly Row[],
  columns: number,
  drawRow: (row: Row, at: number) => ReactElement,
): ReactElement[] {
  return segments.flatMap(({ kind, from, to }) =>
    kind === "rows"
      ? rows.slice(from, to).map((row, index) => drawRow(row, from + index))
      : [
          <tr key={`gap ${from}`} className="gap" aria-hidden>
            <td colSpan={columns} style={{ height: (to - from) * rowHeight }} />
          </tr>,
        ],
  );
}

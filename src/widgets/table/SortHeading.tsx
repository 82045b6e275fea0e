import type { ReactNode } from "react";
import { Icon } from "../Icon";

interface SortHeadingProps {
  readonly text: string;
  /** Given for the column that the table is sorted by. */
  readonly direction?: "ascending" | "descending";
  /** Numbers stand at the right. */
  readonly numeric?: boolean;
  readonly width?: number;
  readonly onSort: () => void;
  /** What stands under the text, as the column's filter. */
  readonly children?: ReactNode;
}

/** The heading of a column that sorts the table when pressed. */
export function SortHeading({ text, direction, numeric, width, onSort, children }: SortHeadingProps) {
  return (
    <th scope="col" className={numeric ? "number" : undefined} style={{ width }} aria-sort={direction}>
      <button type="button" onClick={onSort}>
        {direction && <Icon name={direction === "ascending" ? "up" : "down"} />}
        {text}
      </button>
      {children}
    </th>
  );
}

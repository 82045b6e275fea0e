import type { ListColumn, ListColumnId } from "@app/markuplist/table-model/listColumns";
import type { CustomColumn } from "@app/model/custom-columns/columnTypes";

/** Fixed, as rows come and go while the list scrolls. The comment takes what is left, and at least this. */
const WIDTHS: { readonly [column in ListColumnId]: number } = {
  kind: 100,
  comment: 128,
  subject: 104,
  page: 52,
  author: 100,
  date: 84,
  status: 120,
  layer: 72,
  color: 80,
  value: 108,
  replies: 52,
  reactions: 70,
};
const TYPE_ICON_WIDTH = 44;
const CUSTOM_WIDTH = 92;
/** With its calendar. */
const CUSTOM_DATE_WIDTH = 116;
/** Up to here icons say enough. */
const NARROW_LIST = 560;
/** They go one by one in this order while the others don't fit. */
const GIVES_WAY: readonly ListColumnId[] = ["layer", "color", "date", "author", "page"];

export function columnWidth(column: ListColumnId, room: number): number {
  return column === "kind" && room <= NARROW_LIST ? TYPE_ICON_WIDTH : WIDTHS[column];
}

export function customColumnWidth({ type }: CustomColumn): number {
  return type === "date" ? CUSTOM_DATE_WIDTH : CUSTOM_WIDTH;
}

/** The columns that the list has room for, and how wide they are together at least. */
export function fittingColumns(
  columns: readonly ListColumn[],
  customColumns: readonly CustomColumn[],
  room: number,
): { readonly columns: readonly ListColumn[]; readonly width: number } {
  const customWidth = customColumns.reduce((sum, column) => sum + customColumnWidth(column), 0);
  const widthOf = (shown: readonly ListColumn[]) =>
    shown.reduce((sum, { id }) => sum + columnWidth(id, room), customWidth);
  let shown = columns;
  for (const column of GIVES_WAY) {
    if (widthOf(shown) <= room) break;
    shown = shown.filter(({ id }) => id !== column);
  }
  return { columns: shown, width: widthOf(shown) };
}

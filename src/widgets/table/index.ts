export { type ListColumn, ListRow, ListTable } from "./ListTable";
export { SortHeading } from "./SortHeading";

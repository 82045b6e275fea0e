export { type ListColumn, ListRow, ListTable, opensOnce } from "./ListTable";
export { SortHeading } from "./SortHeading";

export { CustomCell } from "./CustomCell";
export { CustomColumnHeading } from "./CustomColumnHeading";
export { CustomColumnsMenu } from "./CustomColumnsMenu";
export { SavedFiltersMenu } from "./SavedFiltersMenu";

export { SortHeading } from "./SortHeading";

export { MarkupList } from "./table/MarkupList";

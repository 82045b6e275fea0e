export { TakeoffImportDialog } from "./TakeoffImportDialog";

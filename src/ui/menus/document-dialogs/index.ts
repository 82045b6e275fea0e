export { DestinationsDialog } from "./DestinationsDialog";
export { DocumentPropertiesDialog } from "./DocumentPropertiesDialog";

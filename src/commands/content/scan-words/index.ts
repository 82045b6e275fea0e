export { editScanText } from "./editScanText";

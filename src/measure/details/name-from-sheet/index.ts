export { NameFromSheet } from "./NameFromSheet";

export { type FilledField, type FilledFile, fillFields } from "./fillFields";

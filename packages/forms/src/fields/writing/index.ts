export { type DrawnKind, designForm, type FieldChange, type FormDesigner, type NewField } from "./designFields";
export { type FilledField, type FilledFile, fillFields } from "./fillFields";

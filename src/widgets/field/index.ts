export * from "./choices";
export { Field, type FieldAria } from "./Field";
export { FieldRow } from "./FieldRow";
export { NameField } from "./NameField";
export { TypedField } from "./TypedField";

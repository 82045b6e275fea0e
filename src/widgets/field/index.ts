export * from "./choices";
export { Field, type FieldAria } from "./Field";
export { FieldRow } from "./FieldRow";
export { TypedField } from "./TypedField";

export * from "./choices";
export { Field, type FieldAria } from "./Field";
export { TypedField } from "./TypedField";

export {
  type FieldKind,
  type FieldValue,
  type FormField,
  hasFlag,
  isFillable,
  isToggle,
  listOf,
  OFF,
  onStateOf,
} from "./formField";
export { type FieldCalculator, type FormActionPolicy, FormModel, type PageAccess, type PagePlace } from "./formModel";

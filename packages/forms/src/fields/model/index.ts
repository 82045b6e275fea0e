export {
  chosenOf,
  type FieldKind,
  type FieldValue,
  type FormField,
  hasFlag,
  isFillable,
  isPressed,
  isSameValue,
  isToggle,
  listOf,
  OFF,
  onStateOf,
} from "./formField";
export {
  type CurrentPage,
  type FieldCalculator,
  type FormActionPolicy,
  FormModel,
  NOT_SHOWN,
  type PageAccess,
} from "./formModel";

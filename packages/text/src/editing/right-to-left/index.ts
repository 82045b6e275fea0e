export { addRightToLeftText, type NewRightToLeftText, rtlFaceNeeded } from "./addRightToLeftText";
export { backspaceArabicMark, type CaretEdit, caretPastArabicMarks, deleteArabicMark } from "./caretMarks";
export {
  blockDirection,
  type Direction,
  editTextDirection,
  firstStrongDirection,
  hasRightToLeftChars,
} from "./direction";
export { logicalBlockText } from "./logicalText";
export { canEditRtlLine, layoutRightToLeft } from "./rtlLayout";

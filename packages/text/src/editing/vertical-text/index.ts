export { addVerticalText, type NewVerticalText } from "./addVerticalText";
export {
  canSetVertical,
  cjkScriptOf,
  splitVerticalRuns,
  VERTICAL_TEXT_LIMIT,
  VERTICAL_TEXT_REFUSAL,
} from "./characters";
export { layoutVerticalText, type VerticalLayout, type VerticalPiece } from "./layoutVerticalText";

/** What the PDF renderer doesn't tell of pages, actions and form widgets, read from the file's objects. */
export { yieldToLoop } from "@quorvel/core/events/yieldToLoop";
export {
  type ActionData,
  type ActionRecord,
  type ActionStep,
  actionChain,
  type DestinationMember,
  type DestinationName,
  type DestinationValue,
  type LaunchParameters,
  readAction,
} from "./page-readers/actions";
export { type ObjectRef, parseRefId } from "./page-readers/inheritance";
export {
  type PageBoxes,
  type PageEntry,
  pageBoxesOf,
  pageEntryOf,
  walkPageList,
} from "./page-readers/pages";
export { type FieldFacts, readWidgetFacts } from "./page-readers/widgetFacts";

export type { DrawingContents, DrawingMoment } from "./documentState";
export { keepView } from "./keepView";
export { type ShownChange, showChanged } from "./showChanged";
export {
  clearTimeline,
  installTimeline,
  markupHistory,
  recordCustomSteps,
  recordDocChange,
  recordPageChange,
} from "./timeline";
export { offerUndo, redo, undo } from "./undoing";
export type { CustomActions, DocumentStep, StepInPlace } from "./undoTimeline";

export { ACTIONS_TOO_LARGE, exportActionList, importActionList } from "./actionFile";
export {
  actionLists,
  deleteAction,
  NOT_STORED,
  reloadActionLists,
  renameAction,
  setActionLists,
  stepsSummary,
  useCustomTools,
} from "./actionLists";
export { ACTION_LIMITS, type BatchAction, newActionId } from "./checkAction";
export {
  discardRecording,
  optionSummary,
  recordStamp,
  recordStep,
  removeRecordedStep,
  saveRecordedTool,
  startRecording,
  useStepRecorder,
} from "./recorder";

/** The steps of a batch. What does them comes when it is needed: `runStep` and the rest are loaded by path. */
export { Cancelled } from "./cancelled";
export {
  BATES_SIZE,
  type BatchStep,
  newStep,
  STEP_TOOLS,
  type StepField,
  type StepKind,
  type StepOptions,
  type StepTool,
  type StepValue,
  toolByKind,
} from "./catalogue";
export type { Logo } from "./logo";

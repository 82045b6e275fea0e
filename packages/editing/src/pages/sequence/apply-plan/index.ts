export {
  type AppliedPlan,
  applyPlan,
  applyPlanToDoc,
  extractFilePages,
  fileBaseKey,
  type PlanOptions,
  type PlanReport,
} from "./applyPlan";
export { CarriedLayers, carryOptionalContent, markLayersToSplit } from "./carriedLayers";
export { pruneEmptyFields, settleCopiedFields } from "./formFields";
export { forgetStructure } from "./importedPages";
export { JoinedForm, withFormToShare } from "./joinedForm";

export {
  type AppliedPlan,
  applyPlan,
  applyPlanToDoc,
  duplicatePage,
  extractPages,
  fileBaseKey,
  type PlanOptions,
  type PlanReport,
} from "./applyPlan";
export { CarriedLayers, carryOptionalContent, OC_CARRY_LIMITS } from "./carriedLayers";
export { pruneEmptyFields, settleCopiedFields } from "./formFields";
export { forgetStructure } from "./importedPages";

/** What signatures are checked with when the authorities' servers are gone, and the store that a file keeps it in. */
export {
  type AddedValidation,
  addValidationData,
  type CoveredSignature,
  LtvError,
  type ValidationOptions,
} from "./addValidationData";
export { type CollectedValidation, type CollectOptions, collectValidation } from "./collectValidation";
export { type DssContents, readDss, type ValidationLists, vriKeys } from "./readDss";
export { type DssAdditions, writeDss } from "./writeDss";

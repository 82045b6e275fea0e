export {
  type HiddenContentRemover,
  type RemovedContent,
  SANITISE_CATEGORIES,
  type SanitiseCategory,
  type SanitiseOptions,
  type SanitiseResult,
  sanitise,
} from "./sanitise";

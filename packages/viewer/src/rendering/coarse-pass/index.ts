export { defaultHiddenGroups, type HiddenGroups, hiddenGroupsOf } from "./hiddenGroups";
export {
  DEFAULT_BUDGETS,
  PageContentWalker,
  type WalkEnd,
  type WalkerBudgets,
  type WalkerOptions,
  type WalkOutcome,
} from "./pageContentWalker";
export { type ContentObjects, contentSize } from "./pageStreams";
export { type PartialCopyOptions, startPartialCopies } from "./partialCopies";
export { runCoarsePass } from "./runCoarsePass";

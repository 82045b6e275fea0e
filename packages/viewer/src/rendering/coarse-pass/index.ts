export { defaultHiddenGroups, type HiddenGroups, hiddenGroupsOf } from "./hiddenGroups";
export { inflateAhead } from "./inflateAhead";
export { hasLongPath } from "./longPaths";
export {
  DEFAULT_BUDGETS,
  PageContentWalker,
  type WalkerBudgets,
} from "./pageContentWalker";
export { contentSize } from "./pageStreams";
export { PARTIAL_EVERY_MS, startPartialCopies } from "./partialCopies";
export { runCoarsePass } from "./runCoarsePass";

/** The comment panel's way to the rules of the markup list. */
export { type MarkupFacet, type MarkupFilterFacets, markupFilterFacets, matchesMarkupFilter } from "./filtering";
export {
  activeFilterCount,
  EMPTY_MARKUP_FILTER,
  filterMarkupRows,
  groupMarkupRows,
  hiddenByFilter,
  latestActivity,
  type MarkupGroup,
  numberByCreation,
} from "./listModel";
export { type MarkupGroupKey, markupListGroup, sortMarkupRows } from "./ordering";

/** Finds text, tags and patterns on the pages of a drawing. */
export type { SearchHit } from "./searchHit";
export { type CompiledSearch, compileSearch } from "./text-search/compileSearch";
export { findMatches, type TextMatch } from "./text-search/findMatches";
export { hitContext } from "./text-search/hitContext";
export {
  PageSearch,
  type RunningSearch,
  type SearchSummary,
} from "./text-search/pageSearch";
export { type SearchableText, searchableText, tagText } from "./text-search/searchableText";
export type { SearchOptions } from "./text-search/searchOptions";
export { searchPage } from "./text-search/searchPage";

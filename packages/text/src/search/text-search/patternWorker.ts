/*
 * Answers each posted text with one message holding its matches, in the order the texts arrive.
 */
import type { CompiledSearch } from "./compileSearch";
import { findMatches } from "./findMatches";

export interface PatternRequest {
  readonly text: string;
  readonly search: CompiledSearch;
}

self.onmessage = ({ data: { text, search } }: MessageEvent<PatternRequest>) => {
  self.postMessage(findMatches(text, search));
};

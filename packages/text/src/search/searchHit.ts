/*
 * Carries one match of a search: where it lies in the text and on the page, and its surroundings.
 */
import type { Quad } from "@quorvel/core/geometry/geometry";
import type { TextRange } from "../page-text/building/pageText";

export interface SearchHit {
  readonly page: number;
  readonly range: TextRange;
  readonly text: string;
  readonly quads: readonly Quad[];
  readonly context: { readonly before: string; readonly match: string; readonly after: string };
}

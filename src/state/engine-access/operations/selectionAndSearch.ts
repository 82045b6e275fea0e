import type { Point } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { SearchChoices, TextHit } from "../../app-store/appState";
import type { ClientRect } from "./paging";

/** What a handle beside the selection turns: its centre and the distance to its edge, in the browser's window. */
export interface TurnedSelection extends Point {
  readonly size: number;
}

export interface GuideLine {
  readonly page: PageIndex;
  readonly start: Point;
  readonly end: Point;
  /** Left open for a label: distances from the start. */
  readonly gap?: { readonly from: number; readonly to: number } | null;
}

/** A search ends there: nobody goes through more, and a book's worth of single letters would fill the memory. */
export const MOST_HITS = 100_000;

/** For a search that takes long, as in a set of thousands of sheets. */
export interface SearchWatch {
  /** Ends it. */
  readonly signal: AbortSignal;
  /** How many pages have been gone through. */
  readonly onPage: (pages: number) => void;
}

/** Where the selection stands on the screen, for what floats beside it, and the search in the drawing's text. */
export interface SelectionAndSearchOperations {
  selectionClientRect(): ClientRect | null;
  /** Of the edit handles and labels, which popups keep clear of. */
  selectionHandlesClientRects(): readonly ClientRect[];
  /** Of every label that reads without a scale, with the size of its letters, whichever way they run. */
  noScaleLabelClientRects(): readonly (ClientRect & { readonly id: string; readonly letterSize: number })[];
  /** Set while only count markers are selected. The rotation is in degrees. */
  selectedCountSymbol(): (TurnedSelection & { readonly rotation: number }) | null;
  /** Set while a selection of several kinds turns as a whole; `pdf` is its centre on the page. */
  selectedMixed(): (TurnedSelection & { readonly pdf: Point }) | null;
  noteAtClient(clientX: number, clientY: number): string | null;

  showGuideLine(guide: GuideLine | null): void;
  /** Picks a markup of a drawing that is only previewed. */
  pickInPreview(id: string | null, scroll?: boolean): void;

  /** With `most` only so many first hits are found, which can't be shown: the search before goes on, and its hits stay. */
  search(query: string, choices: SearchChoices, most?: number, watch?: SearchWatch): Promise<readonly TextHit[]>;
  /** Marks all hits, and brings the current one into view; null takes the marks away. */
  showHit(current: TextHit | null, hits: readonly TextHit[]): void;
}

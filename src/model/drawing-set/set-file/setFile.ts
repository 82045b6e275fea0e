import type { PageNumber } from "@quorvel/core/pageCounting";

/** A drawing set: PDF files of one folder tree, worked on as one sequence of sheets. Every function here returns new records. */
export interface SetFile {
  readonly name: string;
  readonly entries: readonly SetEntry[];
}

/** One drawing of a set. */
export interface SetEntry {
  /** Relative to the set file's folder; parts are separated by "/" or "\". */
  readonly path: string;
  /** 0 until the count has been read. */
  readonly pages: number;
  /** In bytes; a picked file must have this size to be taken for the entry's. */
  readonly size?: number;
  /** The first and last page that belong to the set, where not all do. */
  readonly from?: PageNumber;
  readonly to?: PageNumber;
  /** By page, each page once. */
  readonly sheets?: readonly SheetInfo[];
}

/** Always holds a number or a name. */
export interface SheetInfo {
  readonly page: PageNumber;
  readonly number?: string;
  readonly name?: string;
}

/** One sheet of the set's whole sequence. */
export interface SetPage {
  /** Counted through the whole set. */
  readonly setPage: PageNumber;
  /** The index of its entry. */
  readonly entry: number;
  /** In its drawing. */
  readonly page: PageNumber;
  readonly number: string;
  readonly name: string;
  /** The entry has no file at hand. */
  readonly missing: boolean;
}

/** What is known of a file that the user picked. */
export interface PickedSetFile {
  readonly name: string;
  readonly size: number;
}

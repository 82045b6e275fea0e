import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import type { PageNumber } from "@quorvel/core/pageCounting";

/** The running comparison of two drawings as its views show it. Sheets are counted from 1 in its list of pairs. */
export interface CompareState {
  readonly mode: "side" | "overlay";
  readonly oldName: string;
  readonly newName: string;
  /** Whether both panes scroll together. */
  readonly sync: boolean;
  /** Whether overlaid sheets are shifted to fit each other. */
  readonly align: boolean;
  readonly sheet: number;
  readonly sheets: number;
  readonly sheetInfo: readonly ComparedSheet[];
  readonly busy: boolean;
  /** How many sheets are compared, while it is busy. */
  readonly comparedSheets: number;
  readonly changes: readonly CompareChange[];
  readonly query: string;
  /** The id of a change. */
  readonly selected: string | null;
  /** How often a change was selected: the same one once more is shown again. */
  readonly selections: number;
  readonly highlight: boolean;
  readonly error: string | null;
  /** The points picked to line two sheets up; null while none are being picked. */
  readonly picks: { readonly old: readonly Point[]; readonly new: readonly Point[] } | null;
  /** Sheets that the user has lined up. */
  readonly linedUp: readonly number[];
  /** Text changes between pages that are other drawings, shown when asked for. */
  readonly showHeldText: boolean;
  readonly heldText: number;
  readonly heldChanges: readonly CompareChange[];
  /** Text changes outside the area that lined-up sheets share. */
  readonly showOutsideText: boolean;
  readonly outsideText: number;
  readonly outsideChanges: readonly CompareChange[];
  /** Sheets with too much text for a fine result. */
  readonly coarseText: readonly number[];
  /** Sheets that could not be compared: the list lacks them. */
  readonly failedSheets: readonly number[];
  /** The word by word pass while it runs, and the sheets that it left coarse. */
  readonly wordByWord: { readonly sheet: number; readonly done: number; readonly total: number } | null;
  readonly wordLimit: readonly number[];
  readonly listView: string;
  /** Whether the drawing is compared with itself. */
  readonly same: boolean;
}

export interface ComparedSheet {
  readonly label: string;
  /** Its page in the revision; in the original, for one that was removed. */
  readonly number: PageNumber;
  readonly kind: "added" | "removed" | "matched";
}

export interface CompareChange {
  readonly id: string;
  readonly kind: "sheet" | "replaced" | "deleted" | "inserted" | "drawing";
  readonly sheet: number;
  readonly label: string;
  readonly oldPage: PageNumber | null;
  readonly newPage: PageNumber | null;
  /** Texts; empty for changes of sheets and drawings. */
  readonly before: string;
  readonly after: string;
  /** On the page. */
  readonly area: Rect | null;
  /** Where line work changed, in words. */
  readonly place?: string;
  /** Pixels of a changed drawing. */
  readonly removed?: number;
  readonly added?: number;
}

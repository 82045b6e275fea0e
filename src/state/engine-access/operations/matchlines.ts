import type { MatchlineJoin } from "@app/model/measuring/rules/matchlines";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";

export type MarkerPart = "line" | "text" | "link";

/** The name of a sheet. */
export type SheetName = (pageNumber: PageNumber) => string;

/** The markers that lead from one sheet of a join to the other. */
export interface MatchlineOperations {
  /** Replaces the markers of the join, and takes away those of joins that it displaced. Gives how many were added. */
  placeMatchlineMarkers(
    join: MatchlineJoin,
    sheetName: SheetName,
    displacedIds: readonly string[],
    /** By page; all parts of both sheets when left out. */
    parts?: ReadonlyMap<PageIndex, readonly MarkerPart[]>,
  ): number;
  /** Removes stale markers and adds missing ones; gives how many. */
  rebuildMatchlineMarkers(joins: readonly MatchlineJoin[], sheetName: SheetName): number;
  /** Lets the markers follow sheets that have got other numbers or names. */
  renameMatchlineMarkers(joins: readonly MatchlineJoin[], sheetName: SheetName): void;
  /** The next length goes on with none that was measured before. */
  endRun(): void;
}

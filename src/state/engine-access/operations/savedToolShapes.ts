import type { Point } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";

export interface PlacingOptions {
  /** Called after each click that placed something. */
  readonly onPlaced?: (pageIndex: PageIndex, ids: readonly string[]) => void;
  /** How much bigger than it was drawn the shape becomes at a place of a page. */
  readonly factor?: (pageIndex: PageIndex, point: Point) => number;
}

/** Puts markups down that saved tools and other files hold as XFDF. */
export interface SavedToolShapeOperations {
  /** Each click places the shape until another tool is taken; false when the text holds none. */
  startPlacingSavedTool(xfdf: string, layer: string | null, options?: PlacingOptions): boolean;
  /** Gives the ids of the new markups. */
  pasteMarkupsFromPdf(
    xfdf: string,
    pageIndex: PageIndex,
    point: Point,
    layer?: string | null,
    factor?: number,
  ): readonly string[];

  /** Writes a text into or under a markup, as part of it; null when it can't have one. */
  addChestTag(id: string, text: string, position?: "centre" | "below"): string | null;
  /** Gives the id of the markup that took the text. */
  setChestTagText(ids: readonly string[], text: string): string | null;
  /** Draws a symbol over a markup, as part of it. */
  addChestSymbol(id: string, symbol: string): readonly string[];
}

/** Where popups, lists and menus go. All figures are pixels of the window. */

import type { Size } from "@quorvel/core/geometry/geometry";

export interface VerticalRange {
  readonly top: number;
  readonly bottom: number;
}

export interface Box extends VerticalRange {
  readonly left: number;
  readonly right: number;
}

export interface Place {
  readonly left: number;
  readonly top: number;
  /** Set where what is shown must scroll to fit. */
  readonly maxHeight?: number;
}

export interface ListSide {
  readonly side: "down" | "up";
  readonly maxHeight?: number;
}

const LEAST_LIST_HEIGHT = 28;
const POPUP_GAP = 4;
const WINDOW_MARGIN = 8;

/** The side of its anchor on which a list opens: below if it fits, else above, else where there is more room. */
export function chooseListSide(anchor: VerticalRange, bounds: VerticalRange, needed: number, gap = 2): ListSide {
  const below = bounds.bottom - anchor.bottom - gap;
  const above = anchor.top - bounds.top - gap;
  if (needed <= below) return { side: "down" };
  if (needed <= above) return { side: "up" };
  return {
    side: above > below ? "up" : "down",
    maxHeight: Math.max(LEAST_LIST_HEIGHT, Math.floor(Math.max(above, below))),
  };
}

/** Under its anchor, or over it where there is more room, and wholly inside the window. */
export function placeAtAnchor(anchor: Box, { width, height }: Size, room: Size): Place {
  const bounds = { top: WINDOW_MARGIN, bottom: room.height - WINDOW_MARGIN };
  const { side, maxHeight } = chooseListSide(anchor, bounds, height, POPUP_GAP);
  const shown = Math.min(height, maxHeight ?? height);
  const top = side === "down" ? anchor.bottom + POPUP_GAP : anchor.top - POPUP_GAP - shown;
  const left = Math.max(WINDOW_MARGIN, Math.min(anchor.left, room.width - WINDOW_MARGIN - width));
  return { left, top, maxHeight };
}

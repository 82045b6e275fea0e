/*
 * Finds the spot for a popup around a table from plain rectangles, without reading the page. It
 * tries the left side, then the right, and falls back to a spot under the headings.
 */
import type { Box } from "@app/widgets/popup";
import type { Size } from "@quorvel/core/geometry";
import { clamp } from "@quorvel/core/geometry";

export interface BesideTable {
  readonly left: number;
  readonly top: number;
  readonly placement: "none" | "left" | "right" | "below";
}

const MARGIN = 8;
const ANCHOR_GAP = 4;

/** Beside the table where there is room, so that it stays in view; else under its headings. */
export function placePopupBesideTable(
  popup: Size,
  area: Box | null,
  anchor: Box,
  room: Size,
  headerBottom?: number,
): BesideTable {
  const lowest = room.height - popup.height - MARGIN;
  const inside = (left: number) => clamp(left, MARGIN, Math.max(MARGIN, room.width - popup.width - MARGIN));
  // A popup taller than the window makes `lowest` negative; it then starts at 0.
  const top = Math.max(0, Math.min(anchor.bottom + ANCHOR_GAP, lowest));
  if (!area) return { left: inside(anchor.right - popup.width), top, placement: "none" };
  const left = area.left - popup.width - MARGIN;
  // With a popup 320 wide, an area starting at 340 gives 12, which fits; one starting at 330 gives
  // 2, and the right side is tried.
  if (left >= MARGIN) return { left, top, placement: "left" };
  const right = area.right + MARGIN;
  if (right + popup.width <= room.width - MARGIN) return { left: right, top, placement: "right" };
  return {
    left: inside(area.right - popup.width - MARGIN),
    top: clamp((headerBottom ?? area.bottom) + MARGIN, 0, Math.max(0, lowest)),
    placement: "below",
  };
}

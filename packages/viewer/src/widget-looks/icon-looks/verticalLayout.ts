/*
 * Places a caption written downwards, and its icon, inside a widget's box. Each character is
 * measured at size 1, the size is fitted first to the column's width and then to its height, and
 * characters that still don't fit are cut from the end. The finished column's measures then decide
 * how much of the box the icon keeps. Coordinates grow upwards, and the caption's `y` is the top
 * of its column.
 */
import { type DocumentFont, fontCharWidth } from "@quorvel/fonts/pdf-fonts/document-fonts/documentFont";
import type { CaptionFont } from "@quorvel/fonts/pdf-fonts/document-fonts/standardFace";
import {
  CAPTION_GAP,
  type CaptionBox,
  type CaptionLayout,
  captionInset,
  captionRoom,
  isSideBySide,
  sizeWithin,
  wantedSize,
} from "./captionBox";

/** Lets a column that exactly fits stay whole despite rounding. */
const HAIR = 1e-6;

/** A character's extents at size 1. */
interface Cell {
  readonly character: string;
  readonly width: number;
  readonly advance: number;
}

/** As `captionLayout`, for an embedded font that writes downwards: the caption is one column, cut where the box ends. */
export function verticalCaptionLayout(
  mode: number,
  box: CaptionBox,
  caption: string,
  captionSize: number,
  { embedded }: CaptionFont,
): CaptionLayout {
  const inset = captionInset(box);
  const isSide = isSideBySide(mode);
  const roomWidth = captionRoom(mode, box);
  // Beside or over the icon the column may use the full height within the insets; above or below
  // it, at most half the box less the gap.
  const roomHeight = isSide || mode === 6 ? box.h - 2 * inset : box.h / 2 - CAPTION_GAP;
  const cells = embedded ? cellsOf(embedded, caption) : [];
  const narrowed = sizeWithin(wantedSize(captionSize), roomWidth, widest(cells));
  const size = sizeWithin(narrowed, roomHeight, total(cells));
  // Dividing by the size turns the room into the size 1 units that the cells are measured in.
  const kept = leading(cells, (roomHeight + HAIR) / size);
  // With no character left to show, the icon gets the whole box.
  if (kept.length === 0 || !(roomWidth > 0)) return { icon: box, caption: null };

  const width = widest(kept) * size;
  const height = total(kept) * size;
  // `text` is set only when characters were cut.
  const text = kept.length < cells.length ? { text: kept.map(({ character }) => character).join("") } : {};
  const column = Math.min(width + inset, box.w);
  const centre = box.x + box.w / 2;
  // Centres the column: with `y` 0, a box 100 high and a column of 40, the top is at 70 and the
  // foot at 30.
  const top = box.y + (box.h + height) / 2;
  const iconHeight = Math.max(0, box.h - height - CAPTION_GAP);
  const iconWidth = Math.max(0, box.w - column - CAPTION_GAP);

  const placed = (icon: Partial<CaptionBox>, x: number, y: number): CaptionLayout => ({
    icon: { ...box, ...icon },
    caption: { x, y, size, width, height, ...text },
  });
  // 2 puts the caption below the icon, 3 above, 4 to its right and 5 to its left. In the default
  // case the two overlap and the icon keeps the full box.
  switch (mode) {
    case 2:
      return placed({ y: box.y + height + CAPTION_GAP, h: iconHeight }, centre, box.y + height);
    case 3:
      return placed({ h: iconHeight }, centre, box.y + box.h);
    case 4:
      return placed({ w: iconWidth }, box.x + box.w - inset - width / 2, top);
    case 5:
      return placed({ x: box.x + column + CAPTION_GAP, w: iconWidth }, box.x + inset + width / 2, top);
    default:
      return placed({}, centre, top);
  }
}

/**
 * Spreading the string splits it by code point, so a surrogate pair stays one cell. A character
 * without a known vertical advance counts as 0 high.
 */
function cellsOf(font: DocumentFont, caption: string): Cell[] {
  return [...caption].map((character) => {
    const codePoint = character.codePointAt(0)!;
    const advance = font.verticalAdvances?.get(font.codes?.get(codePoint) ?? -1) ?? 0;
    return { character, width: fontCharWidth(font, codePoint) / 1000, advance: advance / 1000 };
  });
}

function widest(cells: readonly Cell[]): number {
  return cells.reduce((most, { width }) => Math.max(most, width), 0);
}

function total(cells: readonly Cell[]): number {
  return cells.reduce((sum, { advance }) => sum + advance, 0);
}

/** The first cells whose advances add up to no more than `room`. */
function leading(cells: readonly Cell[], room: number): Cell[] {
  // Advances of 1, 1 and 1 with room for 2.5 overrun at index 2, so two cells are kept.
  let used = 0;
  const end = cells.findIndex(({ advance }) => {
    used += advance;
    return used > room;
  });
  return end < 0 ? [...cells] : cells.slice(0, end);
}

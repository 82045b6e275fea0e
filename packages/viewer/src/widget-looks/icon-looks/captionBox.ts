/** `x` and `y` are its lower left corner. */
export interface CaptionBox {
  readonly x: number;
  readonly y: number;
  readonly w: number;
  readonly h: number;
}

export interface CaptionLayout {
  readonly icon: CaptionBox;
  readonly caption: CaptionPlacement | null;
}

/** `x` and `y` are where the text starts: on the baseline, or at the top centre of a column. */
export interface CaptionPlacement {
  readonly x: number;
  readonly y: number;
  readonly size: number;
  readonly width: number;
  /** Only of a column. */
  readonly height?: number;
  /** What is left of a column that was cut. */
  readonly text?: string;
}

/** In points, between the icon's box and the caption. */
export const CAPTION_GAP = 2;

/** In points, on each side of a caption in a box that is wide enough. */
const CAPTION_INSET = 1;
const NARROW_BOX = 8;

const MIN_SIZE = 4;
const MAX_SIZE = 72;
const AUTOMATIC_SIZE = 12;
/** What has no extent of its own fits at any size. */
const LEAST_EXTENT = 1e-6;

export function captionInset(box: CaptionBox): number {
  return box.w > NARROW_BOX ? CAPTION_INSET : 0;
}

/** Whether icon and caption stand beside each other. */
export function isSideBySide(mode: number): boolean {
  return mode === 4 || mode === 5;
}

/** The widest that a caption may get. */
export function captionRoom(mode: number, box: CaptionBox): number {
  return (isSideBySide(mode) ? box.w / 2 : box.w) - 2 * captionInset(box);
}

/** An automatic size (0) is at most `highest`. */
export function wantedSize(captionSize: number, highest = AUTOMATIC_SIZE): number {
  return captionSize > 0 ? Math.min(captionSize, MAX_SIZE) : Math.min(AUTOMATIC_SIZE, highest);
}

/** The wanted size, or less where `extent` at size 1 would be longer than the room; never too small to read. */
export function sizeWithin(wanted: number, room: number, extent: number): number {
  return Math.max(Math.min(wanted, room / Math.max(extent, LEAST_EXTENT)), MIN_SIZE);
}

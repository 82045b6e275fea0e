import type { Rect } from "@quorvel/core/geometry/geometry";

/**
 * A page as it is exported to files of other kinds. All measures are points of the page as it is shown, from its top left
 * corner, with y downwards. Colours are six lower-case hexadecimal digits.
 */
export interface PageReading {
  readonly width: number;
  readonly height: number;
  /** In the order in which the page's content begins them. */
  readonly lines: readonly RecordedLine[];
  /** Missing when there are none, as the boxes are. */
  readonly rules?: readonly RuleLine[];
  readonly fills?: readonly FillBox[];
  /** When one was asked for. */
  readonly picture?: PagePictureFile;
}

export interface RecordedPiece {
  readonly x: number;
  readonly w: number;
  readonly text: string;
  /** Whether a ruled line stands between it and the piece before. */
  readonly isParted?: true;
  readonly bold?: true;
  readonly italic?: true;
}

export interface RecordedLine {
  /** Its left end. */
  readonly x: number;
  /** Of the line that its letters stand on. */
  readonly top: number;
  readonly size: number;
  /** When all of it is. */
  readonly bold: boolean;
  readonly italic: boolean;
  /** From left to right. */
  readonly items: readonly RecordedPiece[];
}

/** The most that are read of one page. */
export const RULE_LIMIT = 20_000;

/** A straight line that lies level or upright. */
export interface RuleLine {
  readonly x1: number;
  readonly y1: number;
  readonly x2: number;
  readonly y2: number;
  /** How thick it is. */
  readonly w: number;
  readonly color: string;
  readonly dash?: "dotted" | "dashed";
}

/** A filled box, such as the ground of a table's cell. */
export interface FillBox extends Rect {
  readonly color: string;
}

export interface PagePictureFile {
  readonly bytes: Uint8Array;
  /** In pixels. */
  readonly width: number;
  readonly height: number;
}

import type { Colour, Rect } from "@quorvel/core/geometry/geometry";
import type { PathOp } from "../../geometry/paths/pathOp";
import type { MarkupFont, MarkupPicture, TextAlign, VerticalAlign } from "../../model/markupRecord";

/**
 * What one markup looks like: an ordered list of items in page space, later items over earlier ones. The screen, the
 * PDF appearances and the exports all draw from it. Items may share records with the markup: read only.
 */
export type DrawingItem = PathItem | TextItem | ImageItem;

export interface PathItem {
  readonly kind: "path";
  /** Never empty. */
  readonly path: readonly PathOp[];
  readonly fill: Colour | null;
  readonly fillRule: "nonzero" | "evenodd";
  readonly stroke: StrokeStyle | null;
  readonly opacity: number;
  readonly blend: "normal" | "multiply";
  readonly hatch?: HatchFill;
}

export interface StrokeStyle {
  readonly colour: Colour;
  readonly width: number;
  /** Dash and gap lengths from phase 0; null for an unbroken line, never an empty list. */
  readonly dashes: readonly number[] | null;
  readonly cap: "butt" | "round" | "square";
  readonly join: "miter" | "round" | "bevel";
}

/** Lines drawn across the bounds of the path and clipped to it, instead of a fill. */
export interface HatchFill {
  readonly pattern: "diagonal" | "cross";
  readonly colour: Colour;
  readonly spacing: number;
  readonly width: number;
  /** Degrees. */
  readonly angle: number;
}

export interface TextItem {
  readonly kind: "text";
  /** Lines parted by a line feed. */
  readonly text: string;
  /** The box before it is turned. */
  readonly box: Rect;
  /** Degrees counter-clockwise about the box's centre. */
  readonly rotation: number;
  readonly font: MarkupFont;
  readonly align: TextAlign;
  readonly verticalAlign: VerticalAlign;
  readonly opacity: number;
  /** One per line: true where a paragraph ends, so that a justified line is not widened there. */
  readonly paragraphEnds?: readonly boolean[];
  /** One entry per line: its rich-text runs. */
  readonly lineSpans?: readonly (readonly TextSpan[])[];
  /** One font size per line; only there when some line differs from `font.size`. */
  readonly lineSizes?: readonly number[];
  /** How many units of its page a point of paper is, where that isn't one: the lines under and through it have a least width. */
  readonly point?: number;
  /** How far white reaches out round the letters. */
  readonly halo?: number;
  /** One of the white copies that make up a halo where it can't be drawn as one line round the letters. */
  readonly isHaloCopy?: true;
}

export interface TextSpan {
  readonly text: string;
  /** What differs from the item's font. */
  readonly style: Partial<MarkupFont>;
}

export interface ImageItem {
  readonly kind: "image";
  readonly box: Rect;
  readonly rotation: number;
  readonly image: MarkupPicture;
  readonly opacity: number;
}

/** A stretch of a line, as distances from its start. */
export interface LineGap {
  readonly from: number;
  readonly to: number;
}

/**
 * How the placed measurement labels change a line: it opens round its label, or its arrows turn outwards. Label placement
 * adds these fields to copies of the markups that are only drawn; they are never stored.
 */
export interface LineFit {
  readonly displayGap?: LineGap;
  readonly displayTurned?: boolean;
}

/** Copies of markups that are only drawn may look otherwise than the markup by itself; this too is never stored. */
export interface DisplayedLook extends LineFit {
  /** Drawn in place of the markup's own look. */
  readonly displayItems?: readonly DrawingItem[];
}

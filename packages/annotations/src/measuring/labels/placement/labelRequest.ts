import type { Colour, Point, Rect } from "@quorvel/core/geometry/geometry";
import type { CaptionAnchoring } from "../../../drawing/captions/captionAnchoring";
import type { LabelGeometry } from "../../../drawing/captions/labelGeometry";

/** What a person said about the place of a label: nothing, an anchoring or a shift. */
export interface MovedPlace {
  readonly at?: CaptionAnchoring;
  readonly offset?: Point;
  /** The shift counts from the first place beside this geometry; without it, from the label's home. */
  readonly offsetFrom?: LabelGeometry;
}

/** A label that wants a place. */
export interface LabelRequest extends MovedPlace {
  /** The markup's id. */
  readonly id: string;
  readonly text: string;
  readonly colour: Colour;
  readonly opacity: number;
  readonly geometry: LabelGeometry;
  /** Never shrunk to its region, nor collapsed to a dot. */
  readonly keep?: boolean;
  /** In page units, for labels in a line. */
  readonly fontSize?: number;
  /** Points of paper per page unit, for labels in a line. */
  readonly userUnit?: number;
  /** Degrees, for labels of regions. */
  readonly turn?: number;
}

export interface PlacedLabel {
  readonly id: string;
  readonly text: string;
  /** Upright, in page units, also round a turned text. */
  readonly box: Rect;
  /** The centre of the place where the label stands by itself while the page isn't turned. */
  readonly home: Point;
  /** The point of the geometry that the label belongs to. */
  readonly anchor: Point;
  /** From the label to its anchor. */
  readonly leader: readonly [Point, Point] | null;
  readonly colour: Colour;
  readonly opacity: number;
  /** In page units; 0 for a dot. */
  readonly fontSize: number;
  /** The label stands in its line, which is broken round it. */
  readonly backed?: boolean;
  /** Degrees by which the text is turned. */
  readonly angle?: number;
  /** The label doesn't fit its line. */
  readonly tooLong?: boolean;
  /** The label of a line is shown past an end, in the caption's size. */
  readonly caption?: boolean;
  /** The label of a region is shown as a dot. */
  readonly collapsed?: boolean;
  /** Which of its places the label took; missing for a dot and for a label that a person moved. */
  readonly rank?: number;
}

/** The lines of a markup, which labels of others keep clear of. */
export interface LineWorkItem {
  readonly id: string;
  /** The bounds of the segments. */
  readonly box: Rect;
  readonly segments: readonly (readonly [Point, Point])[];
  /** Half the stroke width. */
  readonly pad: number;
}

/** Sizes in "pixels" are screen pixels, those in "units" page units. */
export interface LabelSizeOptions {
  readonly unitsPerPixel: number;
  readonly fontPixels?: number;
  readonly minFontPixels?: number;
  readonly minRegionFontPixels?: number;
  /** How far below its smallest size the label of a region may shrink before it collapses. */
  readonly minRegionShare?: number;
  readonly maxFontUnits?: number;
  readonly gapPixels?: number;
}

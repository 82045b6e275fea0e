import type { Point } from "@quorvel/core/geometry/geometry";
import type { RasterPicture } from "../picture";

// What a picture keeps of the resources that it has read.

/** The font of a font dictionary, for as long as its picture is drawn. */
export interface RasterFont {
  /** Its codes are two bytes long. */
  readonly type0: boolean;
  /** 0 for none. */
  readonly glyph: (code: number) => number;
  /** In thousandths of the font size. */
  readonly width: (code: number, glyph: number) => number;
  readonly outline: (glyph: number) => string;
  /** What was asked for already. */
  readonly polygons: Map<number, readonly Point[][]>;
}

/** A picture of an appearance, with the grey one that says how much of it shows. */
export interface DrawnImage {
  readonly picture: RasterPicture;
  readonly mask: RasterPicture | null;
}

/** Gives the grey, RGB or CMYK colour that stands for the numbers of another colour space. */
export type InkColour = (components: readonly number[]) => readonly number[];

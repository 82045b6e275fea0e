import type { Colour, Matrix, Point, Quad, Rect } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";

/** Where the copies of a pattern's cell lie. */
export interface TileInfo {
  readonly matrix: Matrix;
  readonly x0: number;
  readonly y0: number;
  readonly xstep: number;
  readonly ystep: number;
  /** Where the page is painted with the pattern; absent when that may be anywhere. */
  readonly areas?: readonly Rect[];
}

interface ListedObject {
  /** Names the operation that draws the object, by its place in the content. */
  readonly id: string;
  readonly page: PageIndex;
  readonly bounds: Rect;
}

/** What one operation shows as text. */
export interface TextObject extends ListedObject {
  readonly kind: "text";
  readonly text: string;
  /** It shows letters beside those of `text` that stand for no known character: written anew, it would lose them. */
  readonly unread?: true;
  readonly quad: Quad;
  readonly origin: Point;
  readonly fontName: string;
  readonly baseFont: string;
  readonly fontSize: number;
  /** The size as it is drawn on the page. */
  readonly pageSize: number;
  /** Null for a colour that isn't plain grey, RGB or CMYK. */
  readonly colour: Colour | null;
  readonly standardFont: boolean;
  readonly invisible: boolean;
  readonly vertical?: true;
  /** The room that each space has beyond its own width, as a share of the font size. */
  readonly spaceExtra?: number;
  readonly spaceGaps?: number;
}

export interface PictureObject extends ListedObject {
  readonly kind: "image";
  readonly quad: Quad;
  readonly inline: boolean;
}

export interface PathObject extends ListedObject {
  readonly kind: "path";
  readonly paint: string;
  readonly stroked: boolean;
  readonly filled: boolean;
  readonly evenOdd: boolean;
  /** In page space, curves as short lines. */
  readonly rings: readonly { readonly points: readonly Point[]; readonly closed: boolean }[];
  /** Half the width of the line as it is drawn; 0 for a path without one. */
  readonly halfWidth: number;
  readonly inForm: boolean;
  readonly clips: boolean;
  readonly source: "page" | "pattern" | "annotation";
  /** Only for a path of a pattern's cell. */
  readonly tile?: TileInfo;
}

export type PageObject = TextObject | PictureObject | PathObject;

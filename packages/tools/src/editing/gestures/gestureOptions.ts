import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Modifiers, PageGeometry, Point, Quad } from "@quorvel/core/geometry/geometry";

export type GestureModifiers = Pick<Modifiers, "shift">;

/** Where a move has come to on another page than its own. */
export interface OverPage {
  readonly page: number;
  readonly point: Point;
}

export interface MoveOptions {
  pages(index: number): PageGeometry | null;
  /** Points of paper that a moved markup keeps from the edge of the crop box. */
  readonly pagePadding?: number;
  /** May change everybody's markups. */
  readonly admin?: boolean;
}

export interface GestureOptions extends MoveOptions {
  /** Page units that the pointer must go before the drag begins. */
  readonly threshold?: number;
  readonly snapper?: { snap(page: number, point: Point, radius: number): { readonly point: Point } | null } | null;
  readonly snapRadius?: number;
  /** Degrees. */
  readonly rotationStep?: number | null;
  /** The quads of a text markup once the end of its text range has moved to the point. */
  markupRange?(markup: Annotation, end: "start" | "end", point: Point): readonly Quad[] | null;
  /** Settles when the text of the markup's page is loaded; null when it is. */
  markupRangePending?(markup: Annotation): Promise<unknown> | null;
}

import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { PageGeometry, PageRotation, Point, Quad } from "@quorvel/core/geometry/geometry";
import { normaliseDegrees, radToDeg } from "@quorvel/core/geometry/numbers";
import { HANDLE_PIXELS } from "../../selection/freeTextFrame";

export type HandleKind =
  "corner" | "edge" | "bulge" | "vertex" | "leader" | "caption" | "rotate" | "text-start" | "text-end";

export type HandleCursor = "ew-resize" | "nesw-resize" | "ns-resize" | "nwse-resize" | "move" | "rotate";

export interface EditHandle {
  readonly annotationId: string;
  readonly kind: HandleKind;
  /** Which corner, edge, vertex or segment. */
  readonly index: number;
  readonly position: Point;
  readonly cursor: HandleCursor;
  /** The side of the text quad that a text handle moves. */
  readonly bar?: readonly [Point, Point];
}

/** How one page is shown, and who looks at it. */
export interface HandleContext {
  /** Screen pixels per page unit. */
  readonly zoom: number;
  /** The page's rotation as shown. */
  readonly viewRotation: PageRotation;
  readonly page: Pick<PageGeometry, "index" | "cropBox">;
  readonly allowRotation?: boolean;
  /** Without one, everybody's markups have handles unless they are locked or read-only. */
  readonly user?: string | null;
  readonly admin?: boolean;
  readonly textDirection?: ((markup: Annotation) => "ltr" | "rtl" | null) | null;
  readonly drawnCaption?: ((markup: Annotation, zoom: number) => Quad | null) | null;
  readonly drawnAreaCaption?: ((markup: Annotation, zoom: number) => readonly Point[] | null) | null;
}

/** In page units. */
export interface HandleSizes {
  readonly pixel: number;
  /** The side of a handle's square. */
  readonly side: number;
}

export function handleSizes({ zoom }: HandleContext): HandleSizes {
  const pixel = zoom > 0 && Number.isFinite(zoom) ? 1 / zoom : 1;
  return { pixel, side: HANDLE_PIXELS * pixel };
}

/** The cursor for pulling something in a direction of the page. */
export function handleCursor({ x, y }: Point, viewRotation: PageRotation): HandleCursor {
  const angle = normaliseDegrees(radToDeg(Math.atan2(y, x)) - viewRotation) % 180;
  if (angle < 22.5 || angle >= 157.5) return "ew-resize";
  if (angle < 67.5) return "nesw-resize";
  return angle < 112.5 ? "ns-resize" : "nwse-resize";
}

import { boxCorners, cloudPath } from "@quorvel/annotations/geometry/paths/clouds";
import { pathBounds } from "@quorvel/annotations/geometry/paths/path";
import type { Annotation, FreeTextMarkup } from "@quorvel/annotations/model/markupRecord";
import { isTransparent } from "@quorvel/core/geometry/colour";
import type { Quad, Rect } from "@quorvel/core/geometry/geometry";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { rotatePoint } from "@quorvel/core/geometry/point";
import {
  inflateRect,
  rectCentre,
  rectCorners,
  rectFromPoints,
  rectHeight,
  rectUnion,
  rectWidth,
} from "@quorvel/core/geometry/rect";

/** The side of an edit handle, in screen pixels. */
export const HANDLE_PIXELS = 10;
/** Screen pixels between a text box and its frame. */
const FRAME_GAP = 4;
/** As `FRAME_GAP`, on a side that is too short for three handles. */
const SHORT_SIDE_GAP = 10;

/** The frame round a text box while it is edited, before it is turned with the box; null for other markups. */
export function freeTextFrame(markup: Annotation, zoom: number): Rect | null {
  if (markup.type !== "freetext") return null;
  const { box } = markup;
  const unitsPerPixel = unitsAt(zoom);
  const gapBeside = (extent: number) =>
    (extent < 3 * HANDLE_PIXELS * unitsPerPixel ? SHORT_SIDE_GAP : FRAME_GAP) * unitsPerPixel;
  return inflateRect(drawnBounds(markup), gapBeside(rectWidth(box)), gapBeside(rectHeight(box)));
}

export function freeTextFrameQuad(markup: Annotation, zoom: number): Quad | null {
  const frame = freeTextFrame(markup, zoom);
  if (!frame || markup.type !== "freetext") return null;
  const turn = (corner: Quad[number]) => rotatePoint(corner, degToRad(markup.rotation), rectCentre(markup.box));
  const [a, b, c, d] = rectCorners(frame);
  const corners: Quad = markup.rotation === 0 ? [a, b, c, d] : [turn(a), turn(b), turn(c), turn(d)];
  if (!isCallout(markup)) return corners;
  return rectCorners(rectUnion(inflateRect(markup.rect, FRAME_GAP * unitsAt(zoom)), rectFromPoints(corners)));
}

function unitsAt(zoom: number): number {
  return zoom > 0 && Number.isFinite(zoom) ? 1 / zoom : 1;
}

function isCallout({ kind }: FreeTextMarkup): boolean {
  return kind === "callout";
}

/** The box with its border, before it is turned. */
function drawnBounds(markup: FreeTextMarkup): Rect {
  const { box, strokeWidth, colour, border, rotation, rect } = markup;
  const halfStroke = strokeWidth > 0 && !isTransparent(colour) ? strokeWidth / 2 : 0;
  const bounds = inflateRect(box, halfStroke);
  if (border.style !== "cloudy" || isCallout(markup)) return bounds;
  if (rotation % 360 === 0) return rectUnion(bounds, rect);
  const cloud = pathBounds(cloudPath(boxCorners(box), border.cloudIntensity, { closed: true }));
  return cloud ? rectUnion(bounds, inflateRect(cloud, halfStroke)) : bounds;
}

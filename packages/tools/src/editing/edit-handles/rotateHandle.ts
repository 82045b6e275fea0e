/*
 * Finds where to put the one handle that turns a markup, or gives null where turning isn't
 * offered. The markup's kind and the context decide first; then the frame supplies a centre and a
 * rotation, and four places round that centre are tried against the page's crop box. Where there
 * is a caption, the places are moved past it before they are tried.
 */
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Point } from "@quorvel/core/geometry/geometry";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { addPoints, rotatePoint, scalePoint } from "@quorvel/core/geometry/point";
import { rectCentre, rectContainsPoint, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { LINE_CAPTION_GAP, lineCaptionOf, pastRing } from "./captionHandles";
import type { EditHandle, HandleContext, HandleSizes } from "./handleKinds";
import { isCalloutText, turnFrameOf } from "./markupFrames";

/** The side of the rotate handle, in sides of the other handles. */
export const ROTATE_SIZE = 2.8;
/** Screen pixels from the markup. */
const DISTANCE = 50;

function canTurn(markup: Annotation): boolean {
  switch (markup.type) {
    case "square":
    case "circle":
    case "stamp":
    case "ink":
    case "line":
    case "polyline":
    case "arc":
      return true;
    case "polygon":
      return markup.shape === "free";
    case "freetext":
      return !isCalloutText(markup);
    default:
      return false;
  }
}

export function rotateHandle(
  markup: Annotation,
  context: HandleContext,
  { pixel, side }: HandleSizes,
): EditHandle | null {
  // Only an explicit false forbids turning; an absent allowRotation permits it. A markup without
  // handle points has no frame and so no handle.
  const frame = context.allowRotation !== false && canTurn(markup) ? turnFrameOf(markup) : null;
  if (!frame) return null;
  const { box, rotation } = frame;
  const centre = rectCentre(box);
  // Half the diagonal reaches the corners, so one distance serves all four directions: a 30 by 40
  // box at pixel 1 gives 25 + 50 = 75 from the centre.
  const distance = Math.hypot(rectWidth(box), rectHeight(box)) / 2 + DISTANCE * pixel;
  const half = (ROTATE_SIZE * side) / 2;
  const caption = lineCaptionOf(markup, context);
  // What is read has the sheet's turn in its own rotation.
  const isRead = markup.type === "freetext" || markup.type === "stamp";
  const ahead = isRead ? rotation : rotation + context.viewRotation;
  const places = [0, 90, 180, 270].map((turn): Point => {
    const out = rotatePoint({ x: 1, y: 0 }, degToRad(ahead + turn));
    const place = addPoints(centre, scalePoint(out, distance));
    return caption ? pastRing(place, caption, out, half + LINE_CAPTION_GAP * pixel) : place;
  });
  // The first place that passes wins, in the order of the turns. If none does, the first is used
  // anyway, so the handle may lie outside the crop box but isn't lost.
  const position = places.find((place) => rectContainsPoint(context.page.cropBox, place, -half)) ?? places[0];
  return { annotationId: markup.id, kind: "rotate", index: 0, position, cursor: "rotate" };
}

import { isTransparent } from "@quorvel/core/geometry/colour";
import type { Colour, Matrix, PageRotation, Rect } from "@quorvel/core/geometry/geometry";
import { composeMatrices, rotationAboutPoint } from "@quorvel/core/geometry/matrix";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { rotatePoint } from "@quorvel/core/geometry/point";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { countMarkerSize } from "../../geometry/bounds/boxKinds";
import { lineTo, moveTo, pathFromPoints } from "../../geometry/paths/path";
import type { PathOp } from "../../geometry/paths/pathOp";
import type { NoteMarkup } from "../../model/markupRecord";
import { circlePath } from "../borderStyles";
import type { PathItem, StrokeStyle } from "../drawing-lists/drawingList";
import { pathItem, present } from "../drawing-lists/shapes";

const NOTE_YELLOW: Colour = Object.freeze({ r: 255, g: 220, b: 0, a: 1 });
/** As thin as the screen or printer can draw. */
const HAIRLINE: StrokeStyle = Object.freeze({
  colour: Object.freeze({ r: 60, g: 60, b: 60, a: 1 }),
  width: 0,
  dashes: null,
  cap: "round",
  join: "round",
});
/** In screen pixels. */
export const ICON_SIZE = 24;

/** The speech bubble from its top left corner, in icon sizes, y upwards. */
const BUBBLE = [
  [0.1, 0.9],
  [0.9, 0.9],
  [0.9, 0.3],
  [0.45, 0.3],
  [0.25, 0.1],
  [0.3, 0.3],
  [0.1, 0.3],
] as const;
const TEXT_LINE_HEIGHTS = [0.75, 0.6, 0.45];

/** A speech bubble, upright and of the same size however the page is shown, or the disc of a counted note. */
export function textNoteDrawing(note: NoteMarkup, unitsPerPixel: number, viewRotation: PageRotation = 0): PathItem[] {
  const { position, count } = note;
  const fill = isTransparent(note.colour) ? NOTE_YELLOW : note.colour;
  const size = ICON_SIZE * unitsPerPixel;
  if (count) {
    const markerSize = countMarkerSize(count.size);
    const disc = circlePath(position.x, position.y, markerSize === null ? 0.3 * size : markerSize / 2);
    return present([pathItem(note, disc, fill, HAIRLINE)]);
  }
  const at = (x: number, y: number) =>
    rotatePoint({ x: position.x + x * size, y: position.y - size + y * size }, degToRad(viewRotation), position);
  const bubble = pathFromPoints(
    BUBBLE.map(([x, y]) => at(x, y)),
    true,
  );
  const textLines = TEXT_LINE_HEIGHTS.flatMap((y): PathOp[] => [moveTo(at(0.22, y)), lineTo(at(0.78, y))]);
  return present([pathItem(note, bubble, fill, HAIRLINE), pathItem(note, textLines, null, HAIRLINE)]);
}

/** Puts the icon that another program drew for a note, at this place of the page, where the speech bubble would be. */
export function noteIconPlace(
  { position }: NoteMarkup,
  icon: Rect,
  unitsPerPixel: number,
  viewRotation: PageRotation = 0,
): Matrix {
  const scale = (ICON_SIZE * unitsPerPixel) / Math.max(rectWidth(icon), rectHeight(icon));
  const [x, y] = [position.x - icon.x1 * scale, position.y - icon.y2 * scale];
  return composeMatrices([scale, 0, 0, scale, x, y], rotationAboutPoint(degToRad(viewRotation), position));
}

/*
 * Draws a text item as operators and tells where its lines lie. The layout gives lines and pieces
 * as if the text were not rotated; letters, decorations and corners are then all turned about the
 * centre of the box. The halo is written first, then the text, then the lines under and through
 * it, so that later parts cover earlier ones.
 */
import { WHITE } from "@quorvel/core/geometry/colour";
import type { Point } from "@quorvel/core/geometry/geometry";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { rotatePoint } from "@quorvel/core/geometry/point";
import { rectCentre } from "@quorvel/core/geometry/rect";
import type { TextItem } from "../drawing-lists/drawingList";
import type { AppearanceFaces } from "./appearance";
import { operator, strokeColour, strokeState } from "./operators";
import type { StreamResources } from "./resources";
import { layOutText, type PlacedLine, type PlacedPiece } from "./textLayout";
import { type TurnPoint, textObject } from "./textObject";

/** Heights over the baseline, in font sizes. */
const UNDERLINE = -0.12;
const STRIKE_LINE = 0.3;
const DESCENT = -0.3;
const ASCENT = 1;
/** How much further vowel marks and accents reach out of a line, in font sizes. */
const MARK_ROOM = 0.5;

export interface DrawnText {
  readonly operators: readonly string[];
  /** The corners of every line. */
  readonly corners: readonly Point[];
}

export function drawText(item: TextItem, resources: StreamResources, fonts: AppearanceFaces | undefined): DrawnText {
  const angle = degToRad(item.rotation);
  const centre = rectCentre(item.box);
  const turn = (point: Point) => rotatePoint(point, angle, centre);
  const lines = layOutText(item, fonts);
  const pieces = lines.flatMap((line) => line.pieces);
  const text = (isBlank = false) => textObject(pieces, angle, turn, resources, isBlank);
  // Others would find and copy a text twice whose faces can't stand for blanks.
  const hasHalo = item.halo && pieces.every(({ runs }) => runs.every(({ face }) => !face));
  // Tr 1 strokes the outlines of the letters without filling them, and the text drawn afterwards
  // covers the inner half of that stroke. Without q and Q, the text itself would be drawn as
  // outlines too.
  return {
    operators: [
      ...(hasHalo ? ["q", haloStroke(item.halo), operator("Tr", 1), ...text(true), "Q"] : []),
      ...text(),
      ...decorations(pieces, item, turn),
    ],
    corners: lines.flatMap(lineCorners).map(turn),
  };
}

/**
 * A stroke lies half on each side of its outline, so a reach of 2 needs a width of 4.
 */
function haloStroke(reach: number): string {
  return strokeState({ colour: WHITE, width: 2 * reach, dashes: null, cap: "round", join: "round" });
}

/** The lines under and through the text. */
function decorations(
  pieces: readonly PlacedPiece[],
  { font: { size: itemSize }, point = 1 }: TextItem,
  turn: TurnPoint,
): readonly string[] {
  const strokes = pieces.flatMap(({ font, at, width, isDecorated }) => {
    const heights = [font.underline && UNDERLINE, font.strikeout && STRIKE_LINE];
    return heights.flatMap((height) => {
      if (!height || !isDecorated) return [];
      // With a font size of 10 and a baseline at 100, the underline lies at 98.8 and the strike
      // line at 103.
      const y = at.y + height * font.size;
      const [from, to] = [turn({ x: at.x, y }), turn({ x: at.x + width, y })];
      return [`${strokeColour(font.colour)} ${operator("m", from.x, from.y)} ${operator("l", to.x, to.y)} S`];
    });
  });
  // One width serves all the strokes and has to come before them. With `point` at 1, a size of 28
  // gives 2, while sizes below 7 are held at 0.5. Without strokes nothing is written.
  return strokes.length > 0 ? [operator("w", Math.max(0.5 * point, itemSize / 14)), ...strokes] : [];
}

/**
 * The corners are not turned yet and don't go round the box in order, so joining them in turn
 * gives no outline.
 */
function lineCorners({ at, width, size, pieces }: PlacedLine): Point[] {
  const markRoom = pieces.some(({ text }) => /\p{M}/u.test(text)) ? MARK_ROOM : 0;
  // A size of 10 at baseline 100 reaches from 97 to 110, or from 92 to 115 if a piece has marks.
  const [bottom, top] = [at.y + (DESCENT - markRoom) * size, at.y + (ASCENT + markRoom) * size];
  return [
    { x: at.x, y: bottom },
    { x: at.x + width, y: bottom },
    { x: at.x, y: top },
    { x: at.x + width, y: top },
  ];
}

import { degToRad, type Point, rectCentre, rotatePoint } from "@quorvel/core/geometry";
import type { TextItem } from "../drawing-lists/types";
import { beginActualText } from "./actualText";
import { fillColour, operator, strokeColour } from "./operators";
import type { StreamResources } from "./resources";
import { showTextOperators } from "./showText";
import { layOutText, type PlacedLine, type PlacedPiece } from "./textLayout";
import type { AppearanceFonts } from "./types";

/** How far text leans whose font has no italic face of its own. */
const SYNTHETIC_ITALIC_SLANT = 0.25;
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

export function drawText(item: TextItem, resources: StreamResources, fonts: AppearanceFonts | undefined): DrawnText {
  const angle = degToRad(item.rotation);
  const centre = rectCentre(item.box);
  const turn = (point: Point) => rotatePoint(point, angle, centre);
  const lines = layOutText(item, fonts);
  const pieces = lines.flatMap((line) => line.pieces);
  return {
    operators: [...textObject(pieces, angle, turn, resources), ...decorations(pieces, item.font.size, turn)],
    corners: lines.flatMap(lineCorners).map(turn),
  };
}

type Turn = (point: Point) => Point;

function textObject(
  pieces: readonly PlacedPiece[],
  angle: number,
  turn: Turn,
  resources: StreamResources,
): readonly string[] {
  const operators = ["BT"];
  const settings = new Map([["Tw", operator("Tw", 0)]]);
  /** Writes an operator that sets something, unless it is set so already. */
  const set = (setting: string) => {
    const name = setting.slice(setting.lastIndexOf(" ") + 1);
    if (settings.get(name) !== setting) operators.push(setting);
    settings.set(name, setting);
  };

  for (const piece of pieces) {
    const { font, standardFont, at, isSlanted, runs, wordSpacing } = piece;
    const { x, y } = turn(at);
    operators.push(operator("Tm", ...directions(angle, isSlanted), x, y));
    set(fillColour(font.colour));
    set(operator("Tw", wordSpacing));
    const actualText = beginActualText(piece, resources);
    if (actualText) operators.push(actualText);
    for (const run of runs) {
      const name = run.face ? resources.addFace(run.face) : resources.addStandardFont(font);
      set(operator("Tf", `/${name}`, font.size));
      operators.push(showTextOperators(run, standardFont, (wordSpacing * 1000) / font.size, font.size));
    }
    if (actualText) operators.push("EMC");
  }
  return [...operators, "ET"];
}

/** The first four numbers of a text matrix. */
function directions(angle: number, isSlanted: boolean): number[] {
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  const slant = isSlanted ? SYNTHETIC_ITALIC_SLANT : 0;
  return [cos, sin, slant * cos - sin, slant * sin + cos];
}

/** The lines under and through the text. */
function decorations(pieces: readonly PlacedPiece[], itemSize: number, turn: Turn): readonly string[] {
  const strokes = pieces.flatMap(({ font, at, width, isDecorated }) => {
    const heights = [font.underline && UNDERLINE, font.strikeout && STRIKE_LINE];
    return heights.flatMap((height) => {
      if (!height || !isDecorated) return [];
      const y = at.y + height * font.size;
      const [from, to] = [turn({ x: at.x, y }), turn({ x: at.x + width, y })];
      return [`${strokeColour(font.colour)} ${operator("m", from.x, from.y)} ${operator("l", to.x, to.y)} S`];
    });
  });
  return strokes.length > 0 ? [operator("w", Math.max(0.5, itemSize / 14)), ...strokes] : [];
}

function lineCorners({ at, width, size, pieces }: PlacedLine): Point[] {
  const markRoom = pieces.some(({ text }) => /\p{M}/u.test(text)) ? MARK_ROOM : 0;
  const [bottom, top] = [at.y + (DESCENT - markRoom) * size, at.y + (ASCENT + markRoom) * size];
  return [
    { x: at.x, y: bottom },
    { x: at.x + width, y: bottom },
    { x: at.x, y: top },
    { x: at.x + width, y: top },
  ];
}

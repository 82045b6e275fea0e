import type { Colour, Rect } from "@quorvel/core/geometry/geometry";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { rotatePoint } from "@quorvel/core/geometry/point";
import { inflateRect, rectCentre, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { textWidth } from "@quorvel/fonts/measuring/text-width/installedMeasurer";
import { rectAbout } from "../../geometry/bounds/boxKinds";
import { boxCorners } from "../../geometry/paths/clouds";
import { pathFromPoints } from "../../geometry/paths/path";
import { drawnDashes } from "../../geometry/paths/pathBudget";
import type { FilledStamp } from "../../model/data-records/filledStamp";
import type { DrawingItem, PathItem, StrokeStyle, TextItem } from "./drawingList";

/** In points of paper, as all that follows. */
const MIN_FONT_SIZE = 3;
const MAX_FONT_SIZE = 24;
/** The share of a line's height that its letters take. */
const LETTER_HEIGHT = 0.8;
/** Other programs' Helvetica runs a little wider. */
const WIDTH_ALLOWANCE = 1.04;
/** The room between a frame and the text, and the whole margin without a frame. */
const TEXT_MARGIN = 4;
/** The clear room between the two lines of a double frame. */
const FRAME_GAP = 2;

export function dynamicStampDrawing(
  box: Rect,
  rotation: number,
  stamp: FilledStamp,
  colour: Colour,
  strokeWidth: number,
  opacity: number,
  point = 1,
): DrawingItem[] {
  const look: StampLook = { colour, opacity, point, width: Math.max(point, strokeWidth) };
  return [...frameItems(box, rotation, stamp.frame, look), ...lineItems(box, rotation, stamp, look)];
}

interface StampLook {
  readonly colour: Colour;
  readonly opacity: number;
  /** How many units of its page a point of paper is. */
  readonly point: number;
  /** Of the frame's line. */
  readonly width: number;
}

function innerFrameWidth({ width, point }: StampLook): number {
  return Math.max(0.5 * point, width / 2);
}

function frameInset(frame: FilledStamp["frame"], look: StampLook): number {
  const { width, point } = look;
  if (frame === "none") return TEXT_MARGIN * point;
  if (frame === "double") return width + innerFrameWidth(look) / 2 + (FRAME_GAP + TEXT_MARGIN) * point;
  return width / 2 + TEXT_MARGIN * point;
}

function frameItems(box: Rect, rotation: number, frame: FilledStamp["frame"], look: StampLook): PathItem[] {
  const { colour, opacity, point, width } = look;
  const dashes = frame === "dashed" ? [3 * width, 2 * width] : null;
  const outline = (rect: Rect, lineWidth: number): PathItem => {
    const path = pathFromPoints(boxCorners(rect, rotation), true);
    const stroke: StrokeStyle = {
      colour,
      width: lineWidth,
      dashes: drawnDashes(path, dashes),
      cap: "round",
      join: "round",
    };
    return { kind: "path", path, fill: null, fillRule: "nonzero", stroke, opacity, blend: "normal" };
  };
  if (frame === "none") return [];
  if (frame !== "double") return [outline(box, width)];
  return [outline(box, width), outline(innerFrame(box, width + FRAME_GAP * point, point), innerFrameWidth(look))];
}

/** The box itself when it is too small to hold another. */
function innerFrame(box: Rect, inset: number, point: number): Rect {
  return Math.min(rectWidth(box), rectHeight(box)) <= 2 * inset + point ? box : inflateRect(box, -inset);
}

/** The lines share the height inside the frame; the widest one and the height decide the font size. */
function lineItems(box: Rect, rotation: number, { lines, frame }: FilledStamp, look: StampLook): TextItem[] {
  const { colour, opacity, point } = look;
  const inset = frameInset(frame, look);
  // A frame can leave no room at all; the text then stays small and in the middle.
  const roomWidth = Math.max(point, rectWidth(box) - 2 * inset);
  const roomHeight = Math.max(point, rectHeight(box) - 2 * inset);
  const pitch = roomHeight / lines.length;
  const widthPerSize = Math.max(1, ...lines.map((line, index) => lineWidthPerSize(line, index === 0)));
  const fitting = Math.min(pitch * LETTER_HEIGHT, roomWidth / widthPerSize, MAX_FONT_SIZE * point);
  const font = { family: "Helvetica", size: Math.max(MIN_FONT_SIZE * point, fitting), colour };
  const centre = rectCentre(box);
  return lines.map((text, index) => {
    const above = roomHeight / 2 - pitch * (index + 0.5);
    const middle = rotatePoint({ x: centre.x, y: centre.y + above }, degToRad(rotation), centre);
    return {
      kind: "text",
      text,
      box: rectAbout(middle, rectWidth(box), pitch),
      rotation,
      font: index === 0 ? { ...font, bold: true } : font,
      align: "centre",
      verticalAlign: "middle",
      opacity,
    };
  });
}

function lineWidthPerSize(line: string, bold: boolean): number {
  return (textWidth(line, { family: "Helvetica", size: 100, bold }) / 100) * WIDTH_ALLOWANCE;
}

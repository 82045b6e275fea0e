import type { Point, Rect, Size } from "@quorvel/core/geometry/geometry";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { pointDistance } from "@quorvel/core/geometry/point";
import { hardLines } from "@quorvel/fonts/measuring/lineBreaking";
import type { FontSpec } from "@quorvel/fonts/measuring/text-width/fontSpec";
import { textWidth } from "@quorvel/fonts/measuring/text-width/installedMeasurer";
import { paperPointOf } from "../../model/data-records/textPoint";
import type { Annotation, LineMarkup } from "../../model/markupRecord";
import { arrowHalfWidth } from "./endingClearance";

/** Bold text is measured once at this size and scaled, so that a label keeps its proportions at every zoom. */
const REFERENCE_SIZE = 100;
const REFERENCE_FONT: FontSpec = Object.freeze({ family: "Helvetica", size: REFERENCE_SIZE, bold: true });

/** Of a caption that a markup draws itself, in points of paper. */
const CAPTION_SIZE = 10;

export function captionSize(markup: Pick<Annotation, "data">): number {
  return CAPTION_SIZE * paperPointOf(markup);
}

/** The size at which a caption is measured to see whether it fits its line, in points of paper as the margin. */
const FIT_FONT_SIZE = 9;
/** What a line must be longer than its caption. */
const FIT_MARGIN = 16;

const ROUGH_CHARACTER_WIDTH = 0.55;

function widestLine(text: string, font: FontSpec): number {
  return hardLines(text).reduce((widest, line) => Math.max(widest, textWidth(line, font)), 0);
}

/** The width of an overlay label or a count marker's text, in the unit of the size. */
export function countLabelWidth(text: string, size: number): number {
  return size > 0 ? (widestLine(text, REFERENCE_FONT) * size) / REFERENCE_SIZE : 0;
}

/** The box of an overlay label. */
export function labelBoxSize(text: string, size: number): Size {
  return {
    width: countLabelWidth(text, size) + 0.6 * size,
    height: hardLines(text).length * size * 1.25 + 0.2 * size,
  };
}

/** The box of a label that is drawn in its line. */
export function inlineBoxSize(text: string, size: number): Size {
  return {
    width: countLabelWidth(text, size) + 0.4 * size,
    height: (hardLines(text).length * 1.25 - 0.25) * size,
  };
}

/** The upright size of a box that is turned by the angle. */
export function turnedSize(width: number, height: number, degrees: number): Size {
  const cos = Math.abs(Math.cos(degToRad(degrees)));
  const sin = Math.abs(Math.sin(degToRad(degrees)));
  return { width: cos * width + sin * height, height: sin * width + cos * height };
}

export function captionFont(size: number): FontSpec {
  return { family: "Helvetica", size };
}

export function captionTextWidth(text: string, size = 10): number {
  return size > 0 ? widestLine(text, captionFont(size)) : 0;
}

/** The box of a line's own caption about its centre. */
export function captionBox({ x, y }: Point, text: string, size = 10): Rect {
  const halfWidth = (captionTextWidth(text, size) + 0.4 * size) / 2;
  const halfHeight = (hardLines(text).length * size * 1.2) / 2;
  return { x1: x - halfWidth, y1: y - halfHeight, x2: x + halfWidth, y2: y + halfHeight };
}

/** The width by which captions are placed. */
export function captionWidth(text: string): number {
  return captionTextWidth(text, FIT_FONT_SIZE);
}

/** The width as programs without font metrics guess it. */
export function roughCaptionWidth(text: string): number {
  return text.length * ROUGH_CHARACTER_WIDTH * FIT_FONT_SIZE;
}

/** True when a caption of this width doesn't fit inside a line of this length. */
export function captionOverflows(width: number, length: number): boolean {
  return !(width + FIT_MARGIN <= length);
}

/** `userUnit` tells how many points of paper a page unit has. */
export function labelFitsLine(text: string, from: Point, to: Point, userUnit = 1): boolean {
  const length = pointDistance(from, to) * userUnit;
  return length > 0 && !captionOverflows(captionWidth(text), length);
}

/** The font size of a line label that doesn't fit in its line, in page units. */
export function overlayCaptionSize(unitsPerPixel: number, userUnit = 1): number {
  return Math.max(FIT_FONT_SIZE / userUnit, unitsPerPixel > 0 ? 6 * unitsPerPixel : 0);
}

/** What the view says about the sizes of labels. */
export interface LabelView {
  /** Page units per screen pixel. */
  readonly unitsPerPixel: number;
}

/** The font size of a label in its line, as tall as the line's arrows but never too small to read on the screen. */
export function lineInlineFontSize(
  { strokeWidth }: Pick<LineMarkup, "strokeWidth">,
  { unitsPerPixel }: LabelView,
): number {
  const smallest = 9 * (unitsPerPixel > 0 ? unitsPerPixel : 1);
  return Math.max((0.85 * arrowHalfWidth(strokeWidth)) / 0.72, smallest);
}

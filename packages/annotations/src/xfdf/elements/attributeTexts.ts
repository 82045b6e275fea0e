import { isTransparent, toHexColour } from "@quorvel/core/geometry/colour";
import type { Colour, Point, Rect } from "@quorvel/core/geometry/geometry";
import { roundTo, snapDegrees } from "@quorvel/core/geometry/numbers";
import type { Fringe } from "../../geometry/bounds/fringe";
import { FLAG_NAMES, type MarkupFlags } from "../../model/markupRecord";
import { numberList, numberText, roundUp } from "../../model/numberTexts";

// The text forms of attribute values; null leaves the attribute out.

/** Below this an angle or a margin counts as nothing. */
const LEAST = 0.0005;

export function pointText({ x, y }: Point): string {
  return `${numberText(x)},${numberText(y)}`;
}

export function pointListText(points: readonly Point[]): string {
  return points.map(pointText).join(";");
}

/** Rounded outwards to 3 decimals, so that the written rect never cuts anything off. */
export function rectText({ x1, y1, x2, y2 }: Rect): string {
  return numberList([roundDown(x1), roundDown(y1), roundUp(x2), roundUp(y2)]);
}

function roundDown(value: number): number {
  return Number.isInteger(value) ? value : Math.floor(value * 1000 + 1e-9) / 1000;
}

/** "#RRGGBB"; the alpha has no place in it. */
export function colourText(colour: Colour): string | null {
  if (isTransparent(colour)) return null;
  return toHexColour({ r: Math.round(colour.r), g: Math.round(colour.g), b: Math.round(colour.b), a: 1 });
}

export function flagsText(flags: MarkupFlags): string | null {
  const set = FLAG_NAMES.filter((name) => flags[name]);
  return set.length > 0 ? set.join(",").toLowerCase() : null;
}

/** Pulled onto a right angle that lies within half a degree. */
export function angleText(degrees: number): string | null {
  const angle = snapDegrees(degrees);
  return angle < LEAST || angle > 360 - LEAST ? null : String(roundTo(angle, 3));
}

export function fringeText({ left, top, right, bottom }: Fringe): string | null {
  const margins = [left, top, right, bottom].map((margin) => (margin >= LEAST ? roundTo(margin, 3) : 0));
  return margins.some((margin) => margin > 0) ? margins.join(",") : null;
}

import { BLACK, parseHexColour } from "@quorvel/core/geometry/colour";
import type { Colour } from "@quorvel/core/geometry/geometry";
import { roundTo } from "@quorvel/core/geometry/numbers";
import { cloudBulgeSize, cloudIntensityOf } from "../geometry/paths/clouds";
import { CLOSE_OP } from "../geometry/paths/path";
import type { PathOp } from "../geometry/paths/pathOp";
import type { MarkupBorder } from "../model/markupRecord";

/** The line styles that people choose from, in the order of the menus. */
const DASH_PATTERN_NAMES = ["solid", "dash-short", "dash", "dash-long", "dash-dot", "dash-long-short"] as const;

export type DashPatternName = (typeof DASH_PATTERN_NAMES)[number];

/** Dash and gap lengths in stroke widths. */
export const DASH_PATTERNS: { readonly [name in Exclude<DashPatternName, "solid">]: readonly number[] } = {
  "dash-short": [2, 2],
  dash: [4, 3],
  "dash-long": [8, 4],
  "dash-dot": [6, 3, 1, 3],
  "dash-long-short": [9, 3, 4, 3],
};

/** What a dashed border without lengths of its own is drawn with. */
export const DEFAULT_DASHES: readonly number[] = Object.freeze([3]);

const MAX_CLOUD_MARGIN = 72;
/** Added to the distance of patterns that have another number of dashes. */
const LENGTH_PENALTY = 8;
/** The largest stroke width that takes room, and the largest side to which a text box grows. */
export const MAX_FREE_TEXT = 14_400;
/** Coarser than `BEZIER_CIRCLE`: small symbols have always been written with it. */
const CIRCLE_HANDLE = 0.5523;

export const INK_BLACK: Colour = BLACK;
export const MID_GREY: Colour = Object.freeze({ r: 120, g: 120, b: 120, a: 1 });
export const PANEL_GREY: Colour = Object.freeze({ r: 232, g: 234, b: 238, a: 1 });

/** Into [0, 14400]; 0 for what is no finite number. */
export function clampStroke(width: number): number {
  return Number.isFinite(width) ? Math.min(Math.max(width, 0), MAX_FREE_TEXT) : 0;
}

/** What the lengths of a dash pattern are multiplied with. */
export function strokeUnit(strokeWidth: number): number {
  return strokeWidth > 0 && Number.isFinite(strokeWidth) ? strokeWidth : 1;
}

/** In points, to the hundredth; null for "solid". */
export function dashesFor(name: DashPatternName, strokeWidth: number): number[] | null {
  if (name === "solid") return null;
  return DASH_PATTERNS[name].map((length) => roundTo(length * strokeUnit(strokeWidth), 2));
}

/** The border with that line style; a cloud stays one unless `keepCloudy` is off. */
export function borderForDash(
  name: DashPatternName,
  strokeWidth: number,
  current?: MarkupBorder | null,
  keepCloudy = true,
): MarkupBorder {
  const dashes = dashesFor(name, strokeWidth);
  if (keepCloudy && current?.style === "cloudy") {
    const { cloudIntensity } = current;
    return { style: "cloudy", ...(cloudIntensity !== undefined && { cloudIntensity }), ...(dashes && { dashes }) };
  }
  return dashes ? { style: "dashed", dashes } : { style: "solid" };
}

export function isDashedBorder({ style, dashes }: MarkupBorder): boolean {
  return style === "dashed" || (style === "cloudy" && dashes !== undefined && dashes.length > 0);
}

/** The line style that comes nearest to the border. */
export function dashPatternName(border: MarkupBorder, strokeWidth: number): DashPatternName {
  if (!isDashedBorder(border)) return "solid";
  const lengths = border.dashes?.length ? border.dashes : DEFAULT_DASHES;
  const alternating = lengths.length % 2 === 1 ? [...lengths, ...lengths] : lengths;
  const dashes = alternating.map((length) => length / strokeUnit(strokeWidth));
  let nearest: DashPatternName = "dash";
  let least = Number.POSITIVE_INFINITY;
  for (const name of DASH_PATTERN_NAMES) {
    if (name === "solid") continue;
    const distance = dashDistance(dashes, DASH_PATTERNS[name]);
    if (distance < least) {
      least = distance;
      nearest = name;
    }
  }
  return nearest;
}

function dashDistance(dashes: readonly number[], pattern: readonly number[]): number {
  if (dashes.length === pattern.length) return cyclicDashDistance(dashes, pattern);
  return Math.abs(dashes[0] - pattern[0]) + Math.abs(dashes[1] - pattern[1]) + LENGTH_PENALTY;
}

/** The difference of two lists of equal length, wherever the first begins; dashes are only compared with dashes. */
function cyclicDashDistance(dashes: readonly number[], pattern: readonly number[]): number {
  let least = Number.POSITIVE_INFINITY;
  for (let start = 0; start < dashes.length; start += 2) {
    const differences = pattern.map((length, index) => Math.abs(length - dashes[(index + start) % dashes.length]));
    least = Math.min(
      least,
      differences.reduce((sum, difference) => sum + difference, 0),
    );
  }
  return least;
}

export function cloudyBorder(current?: MarkupBorder | null): MarkupBorder {
  return { style: "cloudy", cloudIntensity: cloudIntensityOf(current?.style === "cloudy" ? current : {}) };
}

/** The room that a cloud takes on each side of free text. */
export function cloudMargin(strokeWidth: number, border?: MarkupBorder | null): number {
  if (border?.style !== "cloudy") return 0;
  return Math.min(cloudBulgeSize(border.cloudIntensity) / 2 + clampStroke(strokeWidth) / 2, MAX_CLOUD_MARGIN);
}

/** For a "#rrggbb" text; any other is black. */
export function colourFromHex(text: string, alpha = 1): Colour {
  return { ...(parseHexColour(text) ?? INK_BLACK), a: alpha };
}

export function circlePath(cx: number, cy: number, radius: number): PathOp[] {
  const k = CIRCLE_HANDLE * radius;
  const [left, right, bottom, top] = [cx - radius, cx + radius, cy - radius, cy + radius];
  return [
    { op: "M", x: right, y: cy },
    { op: "C", x1: right, y1: cy + k, x2: cx + k, y2: top, x: cx, y: top },
    { op: "C", x1: cx - k, y1: top, x2: left, y2: cy + k, x: left, y: cy },
    { op: "C", x1: left, y1: cy - k, x2: cx - k, y2: bottom, x: cx, y: bottom },
    { op: "C", x1: cx + k, y1: bottom, x2: right, y2: cy - k, x: right, y: cy },
    CLOSE_OP,
  ];
}

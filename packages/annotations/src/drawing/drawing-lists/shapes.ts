import { isTransparent } from "@quorvel/core/geometry/colour";
import type { Colour, Point } from "@quorvel/core/geometry/geometry";
import { subtractPoints } from "@quorvel/core/geometry/point";
import { isCloudy } from "../../geometry/bounds/boxKinds";
import { dashPath } from "../../geometry/paths/dashes";
import { lineEndingPath } from "../../geometry/paths/lineEndings";
import { drawnDashes } from "../../geometry/paths/pathBudget";
import type { LineEnding, PathOp } from "../../geometry/paths/pathOp";
import { hatchSettingsOf } from "../../model/data-records/hatchSettings";
import type { Annotation } from "../../model/markupRecord";
import { DEFAULT_DASHES, isDashedBorder } from "../borderStyles";
import type { HatchFill, PathItem, StrokeStyle } from "./drawingList";

/** Null for a transparent colour, whatever the overrides. */
export function markupStroke(markup: Annotation, overrides: Partial<StrokeStyle> = {}): StrokeStyle | null {
  const { colour, strokeWidth, border } = markup;
  if (isTransparent(colour)) return null;
  const dashes = border.dashes?.length ? border.dashes : DEFAULT_DASHES;
  return {
    colour,
    width: strokeWidth,
    dashes: isDashedBorder(border) ? dashes : null,
    cap: "butt",
    join: isCloudy(markup) ? "round" : "miter",
    ...overrides,
  };
}

export function markupFill({ fillColour }: Annotation): Colour | null {
  return isTransparent(fillColour) ? null : fillColour;
}

/** The hatch of a markup, in its fill colour. */
export function markupHatch(markup: Annotation, fill: Colour): HatchFill | null {
  const { pattern, spacing, width, angle } = hatchSettingsOf(markup);
  return pattern && { pattern, colour: fill, spacing, width, angle };
}

/** Null when there is nothing to see. */
export function pathItem(
  { opacity }: Pick<Annotation, "opacity">,
  path: readonly PathOp[],
  fill: Colour | null,
  stroke: StrokeStyle | null,
  blend: PathItem["blend"] = "normal",
  hatch: HatchFill | null = null,
): PathItem | null {
  if (path.length === 0 || !(fill || stroke || hatch)) return null;
  const drawn = stroke?.dashes ? { ...stroke, dashes: drawnDashes(path, stroke.dashes) } : stroke;
  return { kind: "path", path, fill, fillRule: "nonzero", stroke: drawn, opacity, blend, ...(hatch && { hatch }) };
}

/** A closed shape. The dashes of a cloud follow its bumps, so they are cut into the path. */
export function shapeItems(
  markup: Annotation,
  path: readonly PathOp[],
  fill: Colour | null,
  stroke: StrokeStyle | null,
): PathItem[] {
  const hatch = fill && markupHatch(markup, fill);
  const plainFill = hatch ? null : fill;
  if (!isCloudy(markup) || !stroke?.dashes || !drawnDashes(path, stroke.dashes))
    return present([pathItem(markup, path, plainFill, stroke, "normal", hatch)]);
  const dashed = dashPath(path, stroke.dashes);
  return present([
    pathItem(markup, path, plainFill, null, "normal", hatch),
    pathItem(markup, dashed, null, { ...stroke, dashes: null, cap: "butt" }),
  ]);
}

/** The ending at one end of a line; `other` is the point that the line comes from. */
export function lineEndingItem(markup: Annotation, ending: LineEnding, at: Point, other: Point): PathItem | null {
  const { path, filled } = lineEndingPath(ending, at, subtractPoints(at, other), markup.strokeWidth);
  const stroke = markupStroke(markup, { dashes: null });
  const fill = filled ? (markupFill(markup) ?? stroke?.colour ?? null) : null;
  return pathItem(markup, path, fill, stroke);
}

/** Whether a markup other than a line shows what it measures. */
export function showsMeasureCaption({ measure }: Annotation): boolean {
  return measure !== null && measure.showCaption !== false && measure.label !== "";
}

export function present<T>(items: readonly (T | null)[]): T[] {
  return items.filter((item) => item !== null);
}

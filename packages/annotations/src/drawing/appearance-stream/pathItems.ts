/*
 * Turns a path item into PDF operators: state and colours first, then the outline, then the
 * operator that paints it. A partly transparent fill goes through `translucentShape`, since fill
 * and stroke then need different opacities.
 */
import type { Colour } from "@quorvel/core/geometry/geometry";
import { inflateRect } from "@quorvel/core/geometry/rect";
import { hatchLines } from "../../geometry/paths/hatchLines";
import { pathBounds } from "../../geometry/paths/path";
import type { HatchFill, PathItem } from "../drawing-lists/drawingList";
import { fillColour, pathOperators, strokeState } from "./operators";
import type { StreamResources } from "./resources";

export function drawPath(item: PathItem, resources: StreamResources): readonly string[] {
  const { path, fill, stroke, opacity, blend, hatch } = item;
  if (fill && fill.a > 0 && fill.a < 1) return translucentShape(item, fill, resources);
  return [
    ...resources.graphicsState(opacity, blend),
    ...(hatch ? hatchOperators(item, hatch, resources) : []),
    ...(stroke ? [strokeState(stroke)] : []),
    ...(fill ? [fillColour(fill)] : []),
    pathOperators(path),
    withFillRule(item, paintOperator(item)),
  ];
}

function paintOperator({ fill, stroke }: PathItem): string {
  if (fill) return stroke ? "B" : "f";
  return stroke ? "S" : "n";
}

/**
 * Of the operators used here, only B, f and W have an even-odd form: B becomes B*, while S and n
 * stay.
 */
function withFillRule({ fillRule }: PathItem, name: string): string {
  return fillRule === "evenodd" && /^[BfW]$/.test(name) ? `${name}*` : name;
}

/** The fill's alpha is its own: the stroke is painted by itself. */
function translucentShape(item: PathItem, fill: Colour, resources: StreamResources): readonly string[] {
  const { path, stroke, opacity, blend } = item;
  const outline = pathOperators(path);
  const filled = [
    ...resources.graphicsState(opacity * fill.a, blend),
    fillColour(fill),
    outline,
    withFillRule(item, "f"),
  ];
  if (!stroke) return filled;
  // Q drops the fill's opacity, which would otherwise hold for an opaque stroke too, as
  // `graphicsState` writes nothing for that. It closes a q that the caller must have opened, and
  // leaves the new one for the caller to close. Opacity 0.5 and fill alpha 0.5 give 0.25 for the
  // fill, 0.5 for the stroke.
  return [...filled, "Q", "q", ...resources.graphicsState(opacity, blend), strokeState(stroke), outline, "S"];
}

function hatchOperators(item: PathItem, hatch: HatchFill, resources: StreamResources): readonly string[] {
  const { path, opacity, blend } = item;
  const { colour, width, pattern, spacing, angle } = hatch;
  const bounds = pathBounds(path);
  if (!bounds) return [];
  // The path becomes the clip and n ends it unpainted; Q lifts the clip before the outline is
  // drawn. The bounds grow by half a line width to take in lines centred just outside them.
  return [
    "q",
    pathOperators(path),
    withFillRule(item, "W"),
    "n",
    ...(colour.a < 1 ? resources.graphicsState(opacity * colour.a, blend) : []),
    strokeState({ colour, width, dashes: null, cap: "butt", join: "miter" }),
    pathOperators(hatchLines(inflateRect(bounds, width / 2), pattern, spacing, angle)),
    "S",
    "Q",
  ];
}

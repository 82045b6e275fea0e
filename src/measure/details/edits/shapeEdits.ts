import { angleBetween } from "@app/commands/measuring/detailFields";
import { rayPointInRect, squareInBounds } from "@app/commands/measuring/placesInBounds";
import { showToast } from "@app/state/app-store/toasts";
import { callEngine, engineInFront } from "@app/state/engine-access/adapterAccess";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { normaliseDegrees } from "@quorvel/core/geometry/numbers";
import { pointDistance } from "@quorvel/core/geometry/point";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { isPositive, isValidScale, worldPerPoint } from "@quorvel/measure/scales/scale";
import { convertLength } from "@quorvel/measure/units/units";
import { TwoPointTool } from "@quorvel/tools/drawing/two-point/twoPointTool";
import { editMeasurement } from "./editMeasurement";

/** Sizes and directions that people type for what they measure. Nothing leaves its page: it ends at the edge. */

/** What keeps this share of its size has lost it by rounding. */
const NOT_CUT = 1 - 1e-6;

/** World metres for each unit of the page; 0 for what has no usable scale. */
export function metresPerPointOf({ measure }: Pick<Annotation, "measure">): number {
  const settings = measure?.settings;
  if (!settings || !isValidScale(settings.scale)) return 0;
  const { scale, userUnit } = settings;
  return convertLength(worldPerPoint(scale, userUnit), scale.world.unit, "m");
}

/** Moves the end of a measured line along it. */
export function setLineLength(id: string, metres: number): boolean {
  return redrawLine(id, { metres });
}

/** Turns a measured line about its start. */
export function setLineAngle(id: string, degrees: number): boolean {
  return redrawLine(id, { degrees });
}

interface LineSize {
  readonly metres?: number;
  /** Counter-clockwise, from the reader's right. */
  readonly degrees?: number;
}

function redrawLine(id: string, size: LineSize): boolean {
  return editMeasurement(id, (markup) => {
    if (markup.type !== "line") return null;
    const end = lineEnd(markup, size, (moved) => engineInFront().relabel(moved, markup) ?? moved);
    return end && { end };
  });
}

/** Ends the line that is being measured, as long or in the direction that was typed. */
export function finishDraftLine(size: LineSize): boolean {
  const isTaken = callEngine("Drawing the measurement", (adapter) => {
    const tool = adapter.engineHandles()?.markup?.tools.active;
    const draft = tool instanceof TwoPointTool ? tool.draft : null;
    if (draft?.type !== "line" || !draft.measure) return false;
    const end = lineEnd(draft, size, (moved) => adapter.draftLabel(moved));
    return end !== null && (tool as TwoPointTool).finishAt(end);
  });
  return isTaken ?? false;
}

type Line = Extract<Annotation, { type: "line" }>;

/** Null for a size that no line can have. `measured` gives the line with the scale that holds where it lies. */
function lineEnd(line: Line, { metres, degrees }: LineSize, measured: (line: Line) => Annotation): Point | null {
  const { page, start, end } = line;
  const bounds = cropBoxOf(page);
  const turn = engineInFront().readerSpace(page + 1)?.turn ?? 0;
  const direction = degrees === undefined ? angleBetween(start, end) : normaliseDegrees(degrees + turn);
  if (!bounds || !Number.isFinite(direction)) return null;
  const lengthOf = (there: Line) =>
    metres === undefined ? pointDistance(start, end) : metres / metresPerPointOf(measured(there));
  const endAfter = (length: number) => (isPositive(length) ? rayPointInRect(start, length, direction, bounds) : null);
  const near = endAfter(lengthOf(line));
  // Beyond the edge of a viewport, or elsewhere on a map, it measures by another scale.
  const length = near && lengthOf({ ...line, end: near });
  const found = length && endAfter(length);
  if (found && pointDistance(start, found) < length * NOT_CUT) tellOfEdge("The line", metres !== undefined);
  return found || null;
}

/** Makes a measured ellipse a circle about its centre. */
export function setCircleRadius(id: string, metres: number): boolean {
  return editMeasurement(id, (markup) => {
    const bounds = cropBoxOf(markup.page);
    if (markup.type !== "circle" || !bounds) return null;
    const radiusOf = (there: Annotation) => metres / metresPerPointOf(there);
    const near = radiusOf(markup);
    if (!isPositive(near)) return null;
    const grown = updateAnnotation(markup, { box: squareInBounds(markup.box, near, bounds) });
    const radius = radiusOf(engineInFront().relabel(grown, markup) ?? grown);
    if (!isPositive(radius)) return null;
    const box = squareInBounds(markup.box, radius, bounds);
    if (box.x2 - box.x1 < 2 * radius * NOT_CUT) tellOfEdge("The circle", true);
    return { box };
  });
}

function tellOfEdge(shape: string, isTyped: boolean): void {
  showToast(`${shape} ends at the sheet's edge, so it is smaller than ${isTyped ? "what you typed" : "before"}.`);
}

function cropBoxOf(page: PageIndex): Rect | null {
  const backend = engineInFront().engineHandles()?.backend;
  return backend && page >= 0 && page < backend.pageCount ? backend.geometry(page).cropBox : null;
}

import type { Colour, Matrix, Point } from "@quorvel/core/geometry/geometry";
import {
  IDENTITY_MATRIX,
  invertMatrix,
  isMatrix,
  multiplyMatrices,
  transformPoint,
} from "@quorvel/core/geometry/matrix";
import { clamp } from "@quorvel/core/geometry/numbers";
import { entryList, entryNumbers, type MarkupDictionary } from "../../btx/dictionary/markupDictionary";
import type { RasterContext } from "../content/context";
import { SAMPLES, type Shader } from "../content/rasterCanvas";
import { shadedColour } from "./colours";
import { readFunction, readFunction2 } from "./functions";

const TABLE = 256;
const MIN_DETERMINANT = 1e-12;

/** From samples of the canvas back into the space that `matrix` maps to its pixels; null for a flat one. */
export function fromSamples(matrix: Matrix): Matrix | null {
  const toSamples = multiplyMatrices(matrix, [SAMPLES, 0, 0, SAMPLES, 0, 0]);
  const [a, b, c, d] = toSamples;
  const size = Math.abs(a * d - b * c);
  return size >= MIN_DETERMINANT && Number.isFinite(size) && isMatrix(toSamples) ? invertMatrix(toSamples) : null;
}

/** A gradient along a line or between two circles. Null where it can't be read. */
export function gradientShader(context: RasterContext, shading: MarkupDictionary, matrix: Matrix): Shader | null {
  const isRadial = shading.get("ShadingType") === 3;
  const coordinates = entryNumbers(shading.get("Coords"));
  const back = fromSamples(matrix);
  const colours = colourTable(context, shading);
  if (!back || !colours || coordinates?.length !== (isRadial ? 6 : 4)) return null;
  const [before, after] = (entryList(shading.get("Extend")) ?? []).map((value) => value === true);
  const isPainted = (position: number) => (position >= 0 || before === true) && (position <= 1 || after === true);
  const positionOf = isRadial ? alongCircles(coordinates, isPainted) : alongLine(coordinates);
  if (!positionOf) return null;
  return (x, y) => {
    const position = positionOf(transformPoint(back, { x, y }));
    if (position === null || !isPainted(position)) return null;
    return colours[Math.round(clamp(position, 0, 1) * (TABLE - 1))];
  };
}

function colourTable(context: RasterContext, shading: MarkupDictionary): readonly Colour[] | null {
  const colourAt = readFunction(context, shading.get("Function"));
  const [start, end] = entryNumbers(shading.get("Domain")) ?? [0, 1];
  if (!colourAt || end === undefined) return null;
  return Array.from({ length: TABLE }, (_, i) => shadedColour(colourAt(start + ((end - start) * i) / (TABLE - 1))));
}

/** How far along a point lies: 0 at the start, 1 at the end. */
type Position = (point: Point) => number | null;

function alongLine([x1, y1, x2, y2]: readonly number[]): Position | null {
  const axis = { x: x2 - x1, y: y2 - y1 };
  const square = axis.x ** 2 + axis.y ** 2;
  return square === 0 ? null : ({ x, y }) => ((x - x1) * axis.x + (y - y1) * axis.y) / square;
}

/** The last circle of the way from the first to the second that passes through the point. */
function alongCircles([x1, y1, r1, x2, y2, r2]: readonly number[], isPainted: (position: number) => boolean): Position {
  const [dx, dy, growth] = [x2 - x1, y2 - y1, r2 - r1];
  const a = dx ** 2 + dy ** 2 - growth ** 2;
  return ({ x, y }) => {
    const b = (x - x1) * dx + (y - y1) * dy + r1 * growth;
    const c = (x - x1) ** 2 + (y - y1) ** 2 - r1 ** 2;
    const found = circlesThrough(a, b, c).find((position) => r1 + position * growth >= 0 && isPainted(position));
    return found ?? null;
  };
}

/** The solutions of `a s² - 2 b s + c = 0`, the larger one first. */
function circlesThrough(a: number, b: number, c: number): readonly number[] {
  if (Math.abs(a) < 1e-9) return Math.abs(b) > MIN_DETERMINANT ? [c / (2 * b)] : [];
  const discriminant = b ** 2 - a * c;
  if (discriminant < 0) return [];
  const root = Math.sqrt(discriminant);
  return [(b + root) / a, (b - root) / a].toSorted((first, second) => second - first);
}

/** A colour for each place of an area, worked out by a function. */
export function areaShader(context: RasterContext, shading: MarkupDictionary, matrix: Matrix): Shader | null {
  const colourAt = readFunction2(context, shading.get("Function"));
  const own = entryNumbers(shading.get("Matrix"));
  const back = fromSamples(multiplyMatrices(isMatrix(own) ? own : IDENTITY_MATRIX, matrix));
  const domain = entryNumbers(shading.get("Domain")) ?? [0, 1, 0, 1];
  if (!colourAt || !back || domain.length !== 4) return null;
  const [left, right, bottom, top] = domain;
  return (x, y) => {
    const place = transformPoint(back, { x, y });
    const isInside = place.x >= left && place.x <= right && place.y >= bottom && place.y <= top;
    if (!isInside || !context.meter.charge(colourAt.cost)) return null;
    const components = colourAt.at(place.x, place.y);
    return components && shadedColour(components);
  };
}

import type { Matrix, Point } from "@quorvel/core/geometry/geometry";
import { isIdentityMatrix, matrixScale, transformPoint } from "@quorvel/core/geometry/matrix";
import { normaliseDegrees, radToDeg, roundTo } from "@quorvel/core/geometry/numbers";
import { scalePoint } from "@quorvel/core/geometry/point";
import type { ReaderSpace } from "@quorvel/core/geometry/readerSpace";
import { transformRect } from "@quorvel/core/geometry/rect";
import { isPlainObject } from "@quorvel/core/plainObject";
import { printedScale, withUserUnit } from "@quorvel/measure/scales/scale";
import { countStyleOf, isCountMarker } from "../../model/data-records/countStyle";
import { type HatchSettings, hatchSettingsOf, setHatch } from "../../model/data-records/hatchSettings";
import { legendTableOf, storedLegendTable } from "../../model/data-records/legendTable";
import { withScaledPoint } from "../../model/data-records/textPoint";
import { LEGEND_TABLE_KEY, MEASURING_KEYS, TAKEOFF_KEYS } from "../../model/dataKeys";
import type { Annotation } from "../../model/markupRecord";
import { type MarkupPatch, updateAnnotation } from "../../model/operations/createAndUpdate";
import { scaledBorder } from "../paths/clouds";
import { transformMarkup, transformWithPage } from "./moveAndReshape";

const SAME = 1e-9;

/**
 * A markup as its sheet stores it, so that the reader sees it there as it was laid out: upright, with places from the
 * sheet's lower left corner, and pen, letters and all other sizes in points of paper.
 */
export function markupOnSheet(markup: Annotation, { toPage, userUnit }: ReaderSpace): Annotation {
  return measuredInUnit(carryMarkup(markup, toPage), userUnit);
}

/** The other way round: a markup of a sheet as the reader sees it. What is read off it needs no turn and no user unit. */
export function markupAsSeen(markup: Annotation, { fromPage }: ReaderSpace): Annotation {
  return measuredInUnit(carryMarkup(markup, fromPage), 1);
}

/**
 * Whatever lies on a sheet, on the one that has taken its place: `way` leads from the places of the old one to those of the
 * new one, which may count them in another unit, and be a print of another size: `print` times as large. A measurement
 * reads the same.
 */
export function markupOnNewSheet(markup: Annotation, way: Matrix, print = 1): Annotation {
  if (print === 1 && isIdentityMatrix(way)) return markup;
  if (markup.type === "unknown") return transformWithPage(markup, way);
  const carried = withLabelPlace(carryMarkup(markup, way), way);
  if (!markup.measure || !carried.measure) return carried;
  const { label, settings } = markup.measure;
  const userUnit = roundTo(((settings.userUnit ?? 1) * print) / matrixScale(way), 6);
  const printed = { ...settings, scale: printedScale(settings.scale, print) };
  const measure = { ...carried.measure, label, settings: withUserUnit(printed, userUnit) };
  return { ...carried, contents: markup.contents, richContents: markup.richContents, measure };
}

function carryMarkup(markup: Annotation, matrix: Matrix): Annotation {
  if (isIdentityMatrix(matrix)) return markup;
  const shape = transformMarkup(markup, matrix);
  const scaled = updateAnnotation(shape, scaledLook(shape, matrixScale(matrix)));
  const carried = updateAnnotation(scaled, turnedHatch(scaled, hatchSettingsOf(shape), matrix));
  // The icon of a note stands upright by itself.
  if (carried.type === "text" && markup.type === "text") {
    return updateAnnotation(carried, { position: transformPoint(matrix, markup.position) });
  }
  // A shape is stored as it would be drawn there: its handles and the label of an ellipse stand upright by themselves.
  if ((markup.type === "square" || markup.type === "circle") && markup.rotation === 0 && keepsSidesLevel(matrix)) {
    return updateAnnotation(carried, { box: transformRect(matrix, markup.box), rotation: 0 });
  }
  return carried;
}

/** The label of a space knows where it was put: elsewhere it would count as out of date. */
function withLabelPlace(markup: Annotation, matrix: Matrix): Annotation {
  const label = markup.data[MEASURING_KEYS.spaceLabel];
  const at = isPlainObject(label) && isPoint(label.at) ? label.at : null;
  if (!at) return markup;
  const { x, y } = transformPoint(matrix, { x: at[0], y: at[1] });
  const placed = { ...(label as object), at: [roundTo(x, 3), roundTo(y, 3)] };
  return updateAnnotation(markup, { data: { ...markup.data, [MEASURING_KEYS.spaceLabel]: placed } });
}

function isPoint(value: unknown): value is readonly [x: number, y: number] {
  return Array.isArray(value) && value.length === 2 && value.every(Number.isFinite);
}

function keepsSidesLevel([a, b, c, d]: Matrix): boolean {
  return Math.max(Math.abs(b), Math.abs(c)) < SAME || Math.max(Math.abs(a), Math.abs(d)) < SAME;
}

function measuredInUnit(markup: Annotation, userUnit: number): Annotation {
  const { measure } = markup;
  const settings = measure && withUserUnit(measure.settings, userUnit);
  return settings && settings !== measure.settings
    ? updateAnnotation(markup, { measure: { ...measure, settings } })
    : markup;
}

/** All that a markup's record tells in units of its page, beside its shape. */
function scaledLook(markup: Annotation, factor: number): MarkupPatch {
  if (Math.abs(factor - 1) < SAME) return {};
  const { strokeWidth, border, richContents } = markup;
  return {
    strokeWidth: strokeWidth * factor,
    border: scaledBorder(border, factor),
    ...(richContents && { richContents: scaledLetters(richContents, factor) }),
    ...(markup.type === "freetext" && { font: { ...markup.font, size: markup.font.size * factor } }),
    ...(markup.type === "line" && markup.leader && { leader: scaledLeader(markup.leader, factor) }),
    ...(markup.type === "line" && markup.caption && { caption: scaledCaption(markup.caption, factor) }),
    ...scaledData(markup, factor),
  };
}

function scaledLetters(richContents: string, factor: number): string {
  const scaled = (_: string, name: string, size: string) => `${name}${roundTo(Number(size) * factor, 2)}`;
  return richContents.replace(/(font-size:\s*)(\d+(?:\.\d+)?)/gi, scaled);
}

function scaledLeader<Leader extends { readonly [side: string]: number }>(leader: Leader, factor: number): Leader {
  return Object.fromEntries(Object.entries(leader).map(([side, length]) => [side, length * factor])) as Leader;
}

/** A caption is told by its distance from the middle of its line. */
function scaledCaption<Caption extends { readonly offset: Point }>(caption: Caption, factor: number): Caption {
  return { ...caption, offset: scalePoint(caption.offset, factor) };
}

/** Most count markers are as large as the screen says; those of saved symbols have a size on the page, as legends do. */
function scaledData(markup: Annotation, factor: number): MarkupPatch {
  const legend = markup.type === "stamp" ? legendTableOf(markup.data) : null;
  if (legend) {
    const table = storedLegendTable({ ...legend, scale: (legend.scale ?? 1) * factor });
    return { data: { ...markup.data, [LEGEND_TABLE_KEY]: table } };
  }
  const data = withScaledPoint(markup, factor);
  const style = isCountMarker(markup) ? countStyleOf(markup) : null;
  if (!style?.pageSize) return { data };
  return {
    data: { ...markup.data, [TAKEOFF_KEYS.countStyle]: { ...style, pageSize: style.pageSize * factor } },
  };
}

/** A hatch is told by its angle on the page, and by the distance of its lines there. */
function turnedHatch(
  markup: Annotation,
  { pattern, spacing, width, angle }: HatchSettings,
  matrix: Matrix,
): MarkupPatch {
  const factor = matrixScale(matrix);
  const turn = normaliseDegrees(radToDeg(Math.atan2(matrix[1], matrix[0])));
  if (!pattern || (Math.abs(factor - 1) < SAME && turn < SAME)) return {};
  return { extras: setHatch(markup, { spacing: spacing * factor, width: width * factor, angle: angle + turn }) };
}

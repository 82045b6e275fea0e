/*
 * Turns sizes in page points into label texts and summary rows in metres or feet. `scaleInfoOf`
 * finds the scale for one space, and the functions for texts and rows work from the `ScaleInfo`
 * handed to them instead of looking one up. Everything is converted in `worldValue`, which gives
 * NaN without a scale; the texts become empty then, and the rows of sizes are left out.
 */
import { shownScaleText } from "@app/adapter/markups/rows/scaleTexts";
import { quantitySystemOf } from "@app/model/measuring/measurementLabels";
import { isWithoutScale } from "@app/model/measuring/rules/noScale";
import type { MeasurementTotalRow } from "@app/model/measuring/rules/totals";
import { appStore } from "@app/state/app-store/appStore";
import { engineInFront, storeInFront } from "@app/state/engine-access/adapterAccess";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { isValidDrawingScale, metresPerPoint } from "@quorvel/measure/scales/drawingScale";
import { worldPerPoint } from "@quorvel/measure/scales/scale";
import { convertLength, metresPerUnit, unitSystem } from "@quorvel/measure/units/units";
import { shownUserUnit } from "../../userUnit";
import type { ScaleInfo, SpaceAnalysis, SpaceRow } from "./spaceAnalysis";

/**
 * The system is only there to fill the type: with null metres no text or row gets as far as its
 * unit.
 */
const NO_SCALE: ScaleInfo = { metresPerPoint: null, system: "metric", scale: "" };
export const numberFormat = new Intl.NumberFormat("en-GB", { minimumFractionDigits: 1, maximumFractionDigits: 2 });

/** The scale that a space of the drawing in front was measured at; of others that of their viewport, else of their page. */
export function scaleInfoOf({ id, page }: Pick<SpaceRow, "id" | "page">): ScaleInfo {
  const markup = storeInFront()?.get(id);
  const takeoff = engineInFront().currentTakeoff();
  // The markup's own scale comes first, unless it counts as being without one, then that of the
  // viewport that holds its points. A markup that isn't found has neither and falls through to the
  // page.
  const scale =
    (markup?.measure && !isWithoutScale(markup) && markup.measure.settings.scale) ||
    (markup && takeoff?.viewports.containing(page, takeoff.pointsOf(markup))?.scale);
  // Spaces carry a page index from 0, while scales and user units are looked up by page number
  // from 1.
  if (!scale) return pageScaleInfo(page + 1);
  const { unit } = scale.world;
  return {
    metresPerPoint: convertLength(worldPerPoint(scale, shownUserUnit(page + 1)), unit, "m"),
    system: markup?.measure ? quantitySystemOf(markup) : unitSystem(unit),
    scale: shownScaleText(scale),
  };
}

function pageScaleInfo(page: PageNumber): ScaleInfo {
  const scale = appStore.get().scales[page];
  // A page whose scale is missing or not valid is treated as one without a scale.
  if (!isValidDrawingScale(scale)) return NO_SCALE;
  return {
    metresPerPoint: metresPerPoint(scale) * shownUserUnit(page),
    system: unitSystem(scale.worldUnit),
    scale: scale.label,
  };
}

/** NaN without a scale. */
function worldValue(value: number, power: 1 | 2, { metresPerPoint: metres, system }: ScaleInfo): number {
  if (metres === null) return Number.NaN;
  // The power applies to the factor, not to the value. At 0.1 metres per point, 500 square points
  // are 500 × 0.01 = 5 m². For feet the factor is divided before it is squared, which gives square
  // feet directly.
  return value * (system === "imperial" ? metres / metresPerUnit.ft : metres) ** power;
}

const UNITS = { metric: { 1: "m", 2: "m²" }, imperial: { 1: "ft", 2: "sq ft" } } as const;

function quantityText(value: number, power: 1 | 2, scale: ScaleInfo): string {
  const shown = worldValue(value, power, scale);
  return Number.isFinite(shown) ? `${numberFormat.format(shown)} ${UNITS[scale.system][power]}` : "";
}

/** Empty on a page without a scale, as the length is. */
export function spaceAreaText(pt2: number, scale: ScaleInfo): string {
  return quantityText(pt2, 2, scale);
}

export function spaceLengthText(pt: number, scale: ScaleInfo): string {
  return quantityText(pt, 1, scale);
}

/** What stands in a room: its name, its area and perhaps its perimeter, line by line. */
export function spaceLabelText(
  { number, name, netPt2, perimeterPt }: Pick<SpaceRow, "number" | "name" | "netPt2" | "perimeterPt">,
  scale: ScaleInfo,
  withPerimeter: boolean,
): string {
  const perimeter = withPerimeter ? spaceLengthText(perimeterPt, scale) : "";
  // Parts that are empty drop out in the filter below, so no blank lines arise. Number "12" and
  // name "Office" give "12 Office"; without a scale that line stands alone.
  const lines = [`${number} ${name}`.trim(), spaceAreaText(netPt2, scale), perimeter && `P ${perimeter}`];
  return lines.filter(Boolean).join("\n");
}

/** The quantities of the spaces as rows of the measurement summary. */
export function spaceQuantityRows(
  { rows }: Pick<SpaceAnalysis, "rows">,
  scaleOf: (row: SpaceRow) => ScaleInfo,
): MeasurementTotalRow[] {
  const measured = rows.flatMap((row) => sizeRows(row, scaleOf(row)));
  // The sizes of all spaces come first, then the contents of all. Totals that are no finite number
  // would spoil the sums of the summary and are taken out.
  return [...measured, ...rows.flatMap(contentRows)].filter(({ total }) => Number.isFinite(total));
}

/**
 * Number "12" and name "Office" make "Space 12 Office"; with both empty, "Space" is left.
 */
function titleOf({ number, name }: SpaceRow): string {
  return ["Space", number, name].filter(Boolean).join(" ");
}

function sizeRows(row: SpaceRow, info: ScaleInfo): MeasurementTotalRow[] {
  // Only the sizes need the scale of the space. Its contents bring their own units and are still
  // listed.
  if (info.metresPerPoint === null) return [];
  const { netPt2, grossPt2, perimeterPt, count } = row;
  const title = titleOf(row);
  const { scale, system } = info;
  const area = { measureLabel: "Area", scale, unit: UNITS[system][2], count };
  const length = { measureLabel: "Length", scale, unit: UNITS[system][1], count: 1 };
  // Used only where something was taken off. For a space with nothing inside and no cut-outs it
  // would repeat the row before it.
  const gross = { ...area, subject: `${title} (gross)`, total: worldValue(grossPt2, 2, info) };
  return [
    { ...area, subject: title, total: worldValue(netPt2, 2, info) },
    ...(grossPt2 === netPt2 ? [] : [gross]),
    { ...length, subject: `${title} (perimeter)`, total: worldValue(perimeterPt, 1, info) },
  ];
}

/**
 * The scale stays empty, because these values are passed on in the units they came with and aren't
 * converted by the scale of the space.
 */
function contentRows(row: SpaceRow): MeasurementTotalRow[] {
  const title = titleOf(row);
  return [
    ...row.groups.map(({ group, count }) => ({
      ...{ subject: `${title} (${group})`, measureLabel: "Count", scale: "", unit: "ea", count },
      total: count,
    })),
    ...row.totals.map(({ label, unit, value }) => ({
      ...{ subject: `${title} (${label.toLowerCase()} inside)`, measureLabel: label, scale: "", unit },
      ...{ count: row.count, total: value },
    })),
  ];
}

import { roundTo } from "@quorvel/core/geometry/numbers";
import {
  type DrawingScale,
  imperialScalePresets,
  isValidDrawingScale,
  metricScalePresets,
} from "@quorvel/measure/scales/drawingScale";
import { significantText } from "@quorvel/measure/units/significant";
import { isImperialUnit } from "@quorvel/measure/units/units";

/** A measured scale this near to a whole ratio is shown as that ratio. */
const WHOLE_TOLERANCE = 0.0005;
const SAME_TOLERANCE = 1e-9;

/** "1:100" for a world length over its page length; ratios in use that round alike are told apart by decimals. */
export function ratioText(ratio: number, others: readonly number[] = []): string {
  const whole = wholeRatio(ratio);
  if (whole === null) return `1:${decimals(ratio, 2)}`;
  const hasDouble = others.some((other) => !isSameRatio(other, ratio) && wholeRatio(other) === whole);
  return `1:${hasDouble && !isSameRatio(whole, ratio) ? decimals(ratio, 3) : decimals(whole, 0)}`;
}

function wholeRatio(ratio: number): number | null {
  const whole = Math.round(ratio);
  return whole > 0 && Math.abs(ratio - whole) <= WHOLE_TOLERANCE * ratio ? whole : null;
}

function isSameRatio(a: number, b: number): boolean {
  return Math.abs(a - b) < SAME_TOLERANCE * b;
}

function decimals(value: number, places: number): string {
  const rounded = roundTo(value, places);
  // An enlargement such as 1:0.002 would round to nothing.
  return rounded === 0 ? significantText(value, 2) : significantText(rounded, 15);
}

/** The usable ratios, each once. */
export function distinctRatios(ratios: readonly number[]): number[] {
  const distinct: number[] = [];
  for (const ratio of ratios) {
    const isUsable = ratio > 0 && Number.isFinite(ratio);
    if (isUsable && !distinct.some((known) => isSameRatio(ratio, known))) distinct.push(ratio);
  }
  return distinct;
}

export function scaleRatioText(scale: DrawingScale | null | undefined, others?: readonly number[]): string {
  if (!isValidDrawingScale(scale)) return "No scale";
  const { pageUnit, pageValue, worldUnit, worldValue, label } = scale;
  return pageUnit === worldUnit ? ratioText(worldValue / pageValue, others) : label.replace(/ \(calibrated\)$/, "");
}

/** What a scale menu offers: the scales that the drawing uses, then the usual ones. */
export function scaleChoices(
  current: DrawingScale | null | undefined,
  inUse: readonly DrawingScale[],
): { readonly used: readonly DrawingScale[]; readonly presets: readonly DrawingScale[] } {
  const usedByLabel = new Map<string, DrawingScale>();
  for (const scale of inUse.filter(isValidDrawingScale)) {
    if (!usedByLabel.has(scale.label)) usedByLabel.set(scale.label, scale);
  }
  const presets = isImperialUnit(current?.worldUnit)
    ? [...imperialScalePresets, ...metricScalePresets]
    : [...metricScalePresets, ...imperialScalePresets];
  return { used: [...usedByLabel.values()], presets: presets.filter(({ label }) => !usedByLabel.has(label)) };
}

import { clamp } from "@quorvel/core/geometry/numbers";
import {
  customScale,
  type DrawingScale,
  isValidDrawingScale,
  metresPerPoint,
} from "@quorvel/measure/scales/drawingScale";

export const MIN_SIZE_FACTOR = 0.01;
export const MAX_SIZE_FACTOR = 100;

const MAX_SCALE_TEXT = 60;
const RATIO = /^\s*(\d+(?:\.\d*)?|\.\d+)\s*:\s*(\d+(?:\.\d*)?|\.\d+)\s*$/;

/** A scale's text as it is stored; nothing for an empty one. */
export function cleanScaleText(text: unknown): string | undefined {
  if (typeof text !== "string") return undefined;
  return (
    text
      .replace(/\p{Cc}/gu, "")
      .trim()
      .slice(0, MAX_SCALE_TEXT)
      .trimEnd() || undefined
  );
}

/** "1 : 50" gives 50. */
export function parseScaleRatio(text: string): number | null {
  const match = RATIO.exec(text);
  const ratio = match ? Number(match[2]) / Number(match[1]) : Number.NaN;
  return ratio >= 0.001 && ratio <= 1_000_000 ? ratio : null;
}

/** The scale at which the pictures of a tool set were drawn. */
export interface BaselineScale {
  readonly baselineScale?: string;
  /** Whether copies are sized to the scale of their page. */
  readonly doScale?: boolean;
}

/** Reads what was typed as a tool set's scale; an empty text takes the scale away. */
export function readBaselineScale(text: string, doScale: boolean): BaselineScale & { readonly error?: string } {
  const typed = text.replace(/\s/g, "");
  if (typed === "") return {};
  const ratio = parseScaleRatio(typed);
  if (ratio === null || ratio < 0.01 || ratio > 100_000) return { error: "A ratio such as 1:50" };
  return { baselineScale: typed, doScale };
}

/** How much larger than its picture a saved tool's copy is placed on a page. */
export function placementScale({
  itemScale,
  doScale,
  baselineScale,
  pageScale,
}: BaselineScale & { readonly itemScale?: number; readonly pageScale?: DrawingScale | null }): number {
  const ownFactor = itemScale && itemScale > 0 ? itemScale : 1;
  const ratio = doScale && baselineScale ? parseScaleRatio(baselineScale) : null;
  const drawnAt = ratio && customScale(1, "mm", ratio, "mm");
  const pageFactor =
    drawnAt && isValidDrawingScale(pageScale) ? metresPerPoint(drawnAt) / metresPerPoint(pageScale) : 1;
  return clamp(ownFactor * pageFactor, MIN_SIZE_FACTOR, MAX_SIZE_FACTOR);
}

import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectCentre } from "@quorvel/core/geometry/rect";
import { inlineBoxSize } from "../../../drawing/captions/labelSizes";
import { rectAbout } from "../../../geometry/bounds/boxKinds";
import type { LabelSizeOptions, PlacedLabel } from "./labelRequest";

/** The sizes of labels on the sheet. */
export const SHEET_LABEL_SIZES = { fontPixels: 13, minFontPixels: 12, minRegionFontPixels: 10 } as const;

/** Page units per screen pixel, whatever the view says. */
export function pixelUnits({ unitsPerPixel }: Pick<LabelSizeOptions, "unitsPerPixel">): number {
  return unitsPerPixel > 0 ? unitsPerPixel : 1;
}

/** The font size of labels in page units: readable on the screen, but no taller than need be on the page. */
export function labelFontUnits(options: LabelSizeOptions): number {
  const { fontPixels = 12, minFontPixels = 8, maxFontUnits = 10 } = options;
  const unit = pixelUnits(options);
  return Math.min(fontPixels * unit, Math.max(maxFontUnits, minFontPixels * unit));
}

/** The gap between a label and what it belongs to, in page units. */
export function labelGapUnits(options: Pick<LabelSizeOptions, "unitsPerPixel" | "gapPixels">): number {
  return (options.gapPixels ?? 6) * pixelUnits(options);
}

/** The box of a label's text before it is turned about its centre. */
export function labelTextBox({ text, fontSize, box }: Pick<PlacedLabel, "text" | "fontSize" | "box">): Rect {
  const { width, height } = inlineBoxSize(text, fontSize);
  return rectAbout(rectCentre(box), width, height);
}

/*
 * Holds the choices that style controls offer, with their names, and the rules for when a cloud
 * border may be among them. The tables of names also set the order, since the lists are taken from
 * their keys.
 */
import type { DashPatternName } from "@quorvel/annotations/drawing/borderStyles";
import type { LineEnding } from "@quorvel/annotations/geometry/paths/pathOp";
import { COUNT_SHAPES, type CountShape } from "@quorvel/annotations/model/data-records/countStyle";
import type { TextAlign, VerticalAlign } from "@quorvel/annotations/model/markupRecord";

/** What the style controls of the page offer, in the order in which they show it. */

export type LineStyle = DashPatternName | "cloud";

/**
 * The type demands a name for every line style, so a new style can't be forgotten here. Moving an
 * entry moves it in the list of choices too.
 */
export const lineStyleNames: { readonly [style in LineStyle]: string } = {
  solid: "Solid",
  "dash-short": "Short dashes",
  dash: "Dashes",
  "dash-long": "Long dashes",
  "dash-dot": "Dash dot",
  "dash-long-short": "Long and short dashes",
  cloud: "Cloud",
};

export function lineStyleChoices(withCloud: boolean): LineStyle[] {
  const styles = Object.keys(lineStyleNames) as LineStyle[];
  return withCloud ? styles : styles.filter((style) => style !== "cloud");
}

const cloudKinds = new Set(["rectangle", "ellipse", "polygon", "cloud", "area", "freeText", "callout"]);

export function cloudAllowed(kinds: readonly string[]): boolean {
  // An empty selection needs its own check, because every() is true for an empty list. One kind
  // outside the set, such as a line, rules the cloud out for the whole selection.
  return kinds.length > 0 && kinds.every((kind) => cloudKinds.has(kind));
}

export const lineEndingNames: { readonly [ending in LineEnding]: string } = {
  None: "None",
  OpenArrow: "Open arrow",
  ClosedArrow: "Closed arrow",
  ROpenArrow: "Reverse open arrow",
  RClosedArrow: "Reverse closed arrow",
  Butt: "Bar",
  Diamond: "Diamond",
  Circle: "Circle",
  Square: "Square",
  Slash: "Slash",
};

export const lineEndings = Object.keys(lineEndingNames) as readonly LineEnding[];

export const countShapes: readonly CountShape[] = COUNT_SHAPES;

export const textSizes: readonly number[] = [8, 9, 10, 11, 12, 14, 16, 18, 20, 24, 36, 48, 72, 100];
export const barFonts: readonly string[] = ["Helvetica", "Times", "Courier", "Inter"];
export const barLineWidths: readonly number[] = [0.5, 1, 1.5, 2, 3, 4, 6, 8, 12];
/**
 * Fractions of 1, as opacityText expects them.
 */
export const opacitySteps: readonly number[] = [1, 0.8, 0.6, 0.4, 0.2];

export const textAlignments: readonly TextAlign[] = ["left", "centre", "right", "justify"];
export const textVerticalAlignments: readonly VerticalAlign[] = ["top", "middle", "bottom"];

/** 0.8 as "80%"; anything but a number as "". */
export function opacityText(value: unknown): string {
  // Rounding hides the error of binary fractions: 0.29 * 100 is 28.999999999999996, which shows as
  // "29%". NaN is a number by type, so it needs the second check.
  return typeof value === "number" && Number.isFinite(value) ? `${Math.round(value * 100)}%` : "";
}

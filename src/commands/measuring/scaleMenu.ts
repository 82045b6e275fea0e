/*
 * Builds the menu of a page's scale and the sentences shown around deleting a scale. Scales are
 * matched by key, while the menu's values hold only their place in the list, as "scale:0", which
 * `scaleIndexOf` turns back into a number. That number is therefore only good for the same list in
 * the same order.
 */
import { countText } from "@app/model/wording";
import type { PageScales } from "@app/state/app-store/appState";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { DrawingScale } from "@quorvel/measure/scales/drawingScale";

export interface ScaleOption {
  readonly value: string;
  readonly label: string;
}

/**
 * The key decides whether two scales are the same; the text is only shown.
 */
export interface ListedScale {
  readonly key: string;
  readonly text: string;
}

/** The menu of a page's scale: the scales in use, and what can be done about them. */
export function scaleMenuItems(
  currentKey: string | null,
  currentText: string,
  scales: readonly ListedScale[],
): { readonly options: readonly ScaleOption[]; readonly selected: string } {
  const listed = scales.map(({ text }, index) => ({ value: `scale:${index}`, label: text }));
  // Stays -1 both without a scale and when its key isn't listed. The menu then opens with an extra
  // "current" entry, which is also the selected one, so `listed[current]` is never read with -1.
  const current = currentKey ? scales.findIndex(({ key }) => key === currentKey) : -1;
  const options = [
    ...(current < 0 ? [{ value: "current", label: currentText || "None" }] : []),
    ...listed,
    { value: "add", label: "Add scale" },
    { value: "calibrate", label: "Calibrate" },
    ...(currentKey ? [{ value: "delete", label: "Delete scale" }] : []),
  ];
  return { options, selected: current < 0 ? "current" : listed[current].value };
}

/** The place of a scale in the list that the menu was made of; null for its other options. */
export function scaleIndexOf(value: string): number | null {
  const index = /^scale:(\d+)$/.exec(value)?.[1];
  return index === undefined ? null : Number(index);
}

/**
 * In ascending order; no key gives no pages. The record's keys are strings, so they become numbers
 * before sorting, which puts page 2 before page 10.
 */
export function pagesWithScale(
  scales: PageScales,
  key: string | null,
  keyOf: (scale: DrawingScale) => string,
): PageNumber[] {
  if (!key) return [];
  const pages = Object.entries(scales).filter(([, scale]) => keyOf(scale) === key);
  return pages.map(([page]) => Number(page)).sort((a, b) => a - b);
}

/** Says what else goes with a scale. */
export function scaleDeletionNote(
  pages: readonly PageNumber[],
  measurements: number,
  viewports: readonly string[],
): string {
  const where = pages.length > 0 ? `On ${pages.length === 1 ? "page" : "pages"} ${pages.join(", ")}.` : "";
  const parts = [
    ...(measurements > 0 ? [measurements === 1 ? "its measurement" : `its ${measurements} measurements`] : []),
    ...(viewports.length > 0 ? [`${viewports.length === 1 ? "viewport" : "viewports"} ${viewports.join(", ")}`] : []),
  ];
  const text = parts.join(" and ");
  // Counts both kinds together: pages 2 and 3, one measurement and viewport A give "On pages 2, 3.
  // Its measurement and viewport A are deleted too."
  const verb = measurements + viewports.length > 1 ? "are" : "is";
  // With nothing to name, `text` is empty and stops here, before its first letter is read; the
  // filter below then drops it.
  const what = text && `${text[0].toUpperCase()}${text.slice(1)} ${verb} deleted too.`;
  return [where, what].filter(Boolean).join(" ");
}

/**
 * Counts of zero are left out, and viewports come first here, unlike in the note before deleting.
 */
export function scaleDeletedText(measurements: number, viewports: number): string {
  const parts = [
    ...(viewports > 0 ? [countText(viewports, "viewport")] : []),
    ...(measurements > 0 ? [countText(measurements, "measurement")] : []),
  ];
  return parts.length > 0 ? `Scale deleted with ${parts.join(" and ")}.` : "Scale deleted.";
}

/*
 * Converts lengths to and from points, names the paper size that a page has, and keeps page sizes
 * within limits. Sizes are held in points: the table is filled once, while the module loads, with
 * its entries converted by `toPoints`. `matchPaperSize` compares a page with that table in both
 * orientations, and `orient` turns a size to the orientation wanted. `checkPageSize` reports a
 * size outside the limits as a `PagesError`.
 */
import type { Size } from "@quorvel/core/geometry/geometry";
import { PagesError } from "./pagesError";

export type PaperUnit = "pt" | "in" | "mm" | "cm";
export type PageOrientation = "portrait" | "landscape";

/**
 * An inch has 72 points and 25.4 mm, so 210 mm become 210 * 72 / 25.4, about 595.28 points. This
 * has to stand above `PAPER_SIZES`, whose entries are converted with it while the module loads.
 */
const POINTS_PER: Readonly<Record<PaperUnit, number>> = { pt: 1, in: 72, mm: 72 / 25.4, cm: 72 / 2.54 };

/** In points: 3 points and 200 inches. */
export const MIN_PAGE_SIDE = 3;
export const MAX_PAGE_SIDE = 14_400;

/** In portrait, in points. */
export interface PaperSize extends Size {
  readonly id: string;
  readonly label: string;
  readonly group: "ISO" | "ANSI" | "Architectural" | "Office";
}

/** `matchPaperSize` takes the first that fits: a page of 8.5 x 11 inches is ANSI A on a drawing, not Letter. */
export const PAPER_SIZES: readonly PaperSize[] = [
  paper("A0", "A0", "ISO", 841, 1189, "mm"),
  paper("A1", "A1", "ISO", 594, 841, "mm"),
  paper("A2", "A2", "ISO", 420, 594, "mm"),
  paper("A3", "A3", "ISO", 297, 420, "mm"),
  paper("A4", "A4", "ISO", 210, 297, "mm"),
  paper("A5", "A5", "ISO", 148, 210, "mm"),
  paper("ANSI-A", "ANSI A", "ANSI", 8.5, 11, "in"),
  paper("ANSI-B", "ANSI B", "ANSI", 11, 17, "in"),
  paper("ANSI-C", "ANSI C", "ANSI", 17, 22, "in"),
  paper("ANSI-D", "ANSI D", "ANSI", 22, 34, "in"),
  paper("ANSI-E", "ANSI E", "ANSI", 34, 44, "in"),
  paper("ARCH-A", "Arch A", "Architectural", 9, 12, "in"),
  paper("ARCH-B", "Arch B", "Architectural", 12, 18, "in"),
  paper("ARCH-C", "Arch C", "Architectural", 18, 24, "in"),
  paper("ARCH-D", "Arch D", "Architectural", 24, 36, "in"),
  paper("ARCH-E1", "Arch E1", "Architectural", 30, 42, "in"),
  paper("ARCH-E", "Arch E", "Architectural", 36, 48, "in"),
  paper("LETTER", "Letter", "Office", 8.5, 11, "in"),
  paper("LEGAL", "Legal", "Office", 8.5, 14, "in"),
  paper("TABLOID", "Tabloid", "Office", 11, 17, "in"),
];

/** Half a millimetre: programs round paper sizes in different ways. */
const TOLERANCE = 0.5 * POINTS_PER.mm;

function paper(
  id: string,
  label: string,
  group: PaperSize["group"],
  width: number,
  height: number,
  unit: PaperUnit,
): PaperSize {
  return { id, label, group, width: toPoints(width, unit), height: toPoints(height, unit) };
}

export function toPoints(value: number, unit: PaperUnit): number {
  return value * POINTS_PER[unit];
}

export function fromPoints(value: number, unit: PaperUnit): number {
  return value / POINTS_PER[unit];
}

/**
 * The sides may come in either order: 792 x 612 gives 612 x 792 for portrait. A square comes out
 * the same both ways.
 */
export function orient({ width, height }: Size, orientation: PageOrientation): Size {
  const [shorter, longer] = [Math.min(width, height), Math.max(width, height)];
  return orientation === "portrait" ? { width: shorter, height: longer } : { width: longer, height: shorter };
}

export function matchPaperSize(
  width: number,
  height: number,
): { readonly size: PaperSize; readonly orientation: PageOrientation } | null {
  // Each side may be off by about 1.42 points. A page of 595 x 842 is closer than that to A4,
  // which is 595.28 x 841.89.
  const isNear = (a: number, b: number) => Math.abs(a - b) <= TOLERANCE;
  for (const size of PAPER_SIZES) {
    if (isNear(width, size.width) && isNear(height, size.height)) return { size, orientation: "portrait" };
    // The size returned keeps its portrait measures; only `orientation` tells that the page lies
    // on its side.
    if (isNear(width, size.height) && isNear(height, size.width)) return { size, orientation: "landscape" };
  }
  return null;
}

/**
 * Both limits are themselves allowed. NaN fails, as neither comparison holds for it.
 */
export function validPageSize(width: number, height: number): boolean {
  return [width, height].every((side) => side >= MIN_PAGE_SIDE && side <= MAX_PAGE_SIDE);
}

export function checkPageSize({ width, height }: Size): void {
  if (validPageSize(width, height)) return;
  throw new PagesError("size", "A page must be between 3 points and 200 inches on each side.");
}

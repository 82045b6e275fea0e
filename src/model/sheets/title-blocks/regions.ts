import type { Point } from "@quorvel/core/geometry/geometry";
import { normaliseDegrees } from "@quorvel/core/geometry/numbers";

/** Where a position lies on the sheet as it is seen, in fractions of its width and height from the top left corner. */
export interface SheetPosition {
  readonly fx: number;
  readonly fy: number;
}

export type TitleBlockRegion =
  "bottom-right" | "bottom-left" | "top-right" | "top-left" | "right-strip" | "bottom-strip";

interface Region {
  readonly id: TitleBlockRegion;
  readonly label: string;
  readonly holds: (position: SheetPosition) => boolean;
  /** Where a title block begins in it. */
  readonly corner: SheetPosition;
  /** Title blocks are mostly here. */
  readonly isUsual: boolean;
}

const NEAR = 0.55;
const FAR = 1 - NEAR;

/** In the order of preference. */
export const titleBlockRegions: readonly Region[] = [
  {
    id: "bottom-right",
    label: "bottom right corner",
    holds: ({ fx, fy }) => fx >= 0.45 && fy >= NEAR,
    corner: { fx: 1, fy: 1 },
    isUsual: true,
  },
  {
    id: "bottom-left",
    label: "bottom left corner",
    holds: ({ fx, fy }) => fx <= NEAR && fy >= NEAR,
    corner: { fx: 0, fy: 1 },
    isUsual: false,
  },
  {
    id: "top-right",
    label: "top right corner",
    holds: ({ fx, fy }) => fx >= 0.45 && fy <= FAR,
    corner: { fx: 1, fy: 0 },
    isUsual: false,
  },
  {
    id: "top-left",
    label: "top left corner",
    holds: ({ fx, fy }) => fx <= NEAR && fy <= FAR,
    corner: { fx: 0, fy: 0 },
    isUsual: false,
  },
  {
    id: "right-strip",
    label: "right edge strip",
    holds: ({ fx, fy }) => fx >= 0.85 && fy >= 0.2 && fy <= 0.8,
    corner: { fx: 1, fy: 1 },
    isUsual: true,
  },
  {
    id: "bottom-strip",
    label: "bottom edge strip",
    holds: ({ fx, fy }) => fy >= 0.8 && fx >= 0.2 && fx <= 0.8,
    corner: { fx: 1, fy: 1 },
    isUsual: true,
  },
];

export function regionLabel(region: TitleBlockRegion | null): string {
  return titleBlockRegions.find(({ id }) => id === region)?.label ?? "";
}

/** From fractions of the crop box, counted from its lower left corner, on a page that is shown turned. */
export function foldPosition({ x, y }: Point, rotation: number): SheetPosition {
  switch (normaliseDegrees(rotation)) {
    case 90:
      return { fx: y, fy: x };
    case 180:
      return { fx: 1 - x, fy: y };
    case 270:
      return { fx: 1 - y, fy: 1 - x };
    default:
      return { fx: x, fy: 1 - y };
  }
}

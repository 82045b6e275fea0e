import type { AreaUnit } from "./units";

/** How a value is rounded for display: "round" and "truncate" (toward zero) give whole numbers. */
export type Precision =
  | { readonly display: "decimal"; readonly places: number }
  | { readonly display: "fraction"; readonly denominator: number }
  | { readonly display: "round" }
  | { readonly display: "truncate" };

export interface NumberStyle {
  /** Defaults to a point. */
  readonly decimalSymbol?: string | null;
  /** Defaults to a comma; an empty text means no grouping. */
  readonly thousandsSymbol?: string | null;
  /** Defaults to "suffix". */
  readonly unitPosition?: "suffix" | "prefix" | "none" | null;
  /** Fraction glyphs, and the inch mark in place of " in". */
  readonly inchMarks?: boolean | null;
  /** Keeps the trailing zeros of decimal places. */
  readonly fixedPlaces?: boolean | null;
}

const MAX_PLACES = 6;
const DENOMINATORS: readonly unknown[] = [2, 4, 8, 16, 32, 64];

export const defaultPrecision: Precision = Object.freeze({ display: "decimal", places: 2 });

/** Stands in for a fraction that a unit cannot take. */
export const onePlace: Precision = Object.freeze({ display: "decimal", places: 1 });

/** Turns anything into a precision that the unit can be shown with; a sound one comes back as it is. */
export function normalisePrecision(precision: unknown, unit: AreaUnit): Precision {
  const given = (precision ?? {}) as { display?: unknown; places?: unknown; denominator?: unknown };
  switch (given.display) {
    case "decimal": {
      if (typeof given.places !== "number" || !Number.isFinite(given.places)) return defaultPrecision;
      const places = wholePlaces(given.places);
      return places === given.places ? (precision as Precision) : { display: "decimal", places };
    }
    case "fraction": {
      const takesFractions = unit === "in" || unit === "ft-in";
      return takesFractions && DENOMINATORS.includes(given.denominator) ? (precision as Precision) : onePlace;
    }
    case "round":
    case "truncate":
      return precision as Precision;
    default:
      return defaultPrecision;
  }
}

export function wholePlaces(places: number): number {
  return Math.min(MAX_PLACES, Math.max(0, Math.round(places)));
}

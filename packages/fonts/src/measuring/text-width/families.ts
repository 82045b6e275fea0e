/*
 * Decides which built-in widths stand for a font. A family string is first reduced to one metrics
 * family, and that family with its style then picks a table. Only Inter is chosen by numeric
 * weight; the others go by the bold flag. Nothing is kept between calls.
 */
import { TABLE_FAMILIES, type TableFamily } from "../metrics/tableFamilies";
import {
  FAMILY_WIDTHS,
  HELVETICA,
  HELVETICA_BOLD,
  INTER,
  INTER_BOLD,
  INTER_WIDTHS,
  TIMES,
  TIMES_BOLD,
  TIMES_BOLD_ITALIC,
  TIMES_ITALIC,
} from "../metrics/widths.generated";
import type { WidthTable } from "../metrics/widthsAndKerning";

/** The metrics that measure a font; "other" has none of its own and is measured as Helvetica, widened. */
export type MetricsFamily = "helvetica" | "times" | "courier" | "inter" | "other" | TableFamily;

/**
 * These match whole names only, beside the prefix tests below: "arial" is Helvetica, but "arial
 * narrow" ends as "other".
 */
const HELVETICA_NAMES = new Set(["arial", "sans-serif", "liberation sans", "arimo"]);
const TIMES_NAMES = new Set(["serif", "liberation serif", "tinos"]);
const COURIER_NAMES = new Set(["monospace", "liberation mono", "cousine"]);

/** The first name of a family list decides alone. */
export function metricsFamily(family = "Helvetica"): MetricsFamily {
  // Blank entries are passed over, so " , " leaves no name and falls to Helvetica.
  const name = family.split(",").map(bareName).find(Boolean);
  if (!name || name.startsWith("helvetica") || HELVETICA_NAMES.has(name)) return "helvetica";
  if (name.startsWith("times") || TIMES_NAMES.has(name)) return "times";
  if (name.startsWith("courier") || COURIER_NAMES.has(name)) return "courier";
  if (name === "inter" || name === "inter variable") return "inter";
  // "open sans" and "open-sans" both become the key "opensans".
  return TABLE_FAMILIES.get(name.replace(/[\s-]/g, "")) ?? "other";
}

const bareName = (name: string) =>
  name
    .trim()
    .replace(/^['"]|['"]$/g, "")
    .toLowerCase();

/**
 * Must stay in ascending order, since `interTable` settles ties by position.
 */
const INTER_TABLES: readonly (readonly [weight: number, table: WidthTable])[] = [
  [300, INTER_WIDTHS[300]],
  [400, INTER],
  [500, INTER_WIDTHS[500]],
  [600, INTER_WIDTHS[600]],
  [700, INTER_BOLD],
  [800, INTER_WIDTHS[800]],
];

/** The table of the nearest weight; halfway between two, the lighter one. */
export function interTable(weight: number): WidthTable {
  const distance = ([held]: readonly [number, WidthTable]) => Math.abs(held - weight);
  // The strict comparison keeps the earlier entry on a tie: 550 is 50 from both 500 and 600 and
  // takes 500.
  return INTER_TABLES.reduce((best, entry) => (distance(entry) < distance(best) ? entry : best))[1];
}

/** None for Courier, whose characters are all equally wide. */
export function table(family: MetricsFamily, bold: boolean, italic: boolean, weight: number): WidthTable | null {
  switch (family) {
    case "courier":
      return null;
    case "times":
      if (italic) return bold ? TIMES_BOLD_ITALIC : TIMES_ITALIC;
      return bold ? TIMES_BOLD : TIMES;
    case "inter":
      // Italic is ignored here and for Helvetica: both use the upright widths.
      return interTable(weight);
    case "helvetica":
    case "other":
      return bold ? HELVETICA_BOLD : HELVETICA;
    // Only the `TableFamily` keys are left here, so a name added to `MetricsFamily` alone needs
    // its own case.
    default:
      if (italic) return FAMILY_WIDTHS[family][bold ? "boldItalic" : "italic"];
      return FAMILY_WIDTHS[family][bold ? "bold" : "regular"];
  }
}

import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { FontSpec } from "@quorvel/fonts/measuring/text-width/fontSpec";
import { textWidth } from "@quorvel/fonts/measuring/text-width/installedMeasurer";

/** In font sizes. */
export const FIELD_LINE_HEIGHT = 1.2;
export const LEAST_SIZE = 4;
/** Of fields that leave their size open. */
export const USUAL_FIELD_SIZE = 12;
const LARGEST_SIZE = 24;

/** The standard family that comes nearest to a font, by its name or the short one that forms use. */
export function fieldFamilyOf(name: string): "Courier" | "Times" | "Helvetica" {
  if (/cour|mono|consol/i.test(name)) return "Courier";
  const hasSerifs = /times|tiro|serif|roman|georgia|garamond|minion|cambria/i.test(name) && !/sans/i.test(name);
  return hasSerifs ? "Times" : "Helvetica";
}

/** The size at which one line fills its field. */
export function lineSize(text: string, font: FontSpec, box: Rect): number {
  const high = rectHeight(box) / FIELD_LINE_HEIGHT;
  const wide = rectWidth(box) / Math.max(textWidth(text, { ...font, size: 1 }), 1e-6);
  return Math.max(LEAST_SIZE, Math.min(high, wide, LARGEST_SIZE));
}

const EMBEDDED_FAMILIES = { Courier: "Roboto Mono", Times: "Caladea", Helvetica: "Roboto" } as const;

/** The most similar family whose letters are put into the file, as files for keeping ask for. */
export function embeddedFamilyOf(name: string): string {
  return EMBEDDED_FAMILIES[fieldFamilyOf(name)];
}

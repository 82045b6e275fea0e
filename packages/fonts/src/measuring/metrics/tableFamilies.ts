import type { FAMILY_WIDTHS } from "./widths.generated";

/** A family that has tables of its own in every style. */
export type TableFamily = keyof typeof FAMILY_WIDTHS;

/**
 * The family that measures a name, which is written in lower case without white space and hyphens.
 * Carlito and Caladea were drawn to the widths of Calibri and Cambria.
 */
export const TABLE_FAMILIES: ReadonlyMap<string, TableFamily> = new Map([
  ["roboto", "roboto"],
  ["opensans", "open-sans"],
  ["robotomono", "roboto-mono"],
  ["carlito", "carlito"],
  ["calibri", "carlito"],
  ["caladea", "caladea"],
  ["cambria", "caladea"],
]);

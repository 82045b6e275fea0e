/**
 * Advances in 1/1000 em of the 191 characters that can be measured: first the code points 32 to 126, then 160 to 255.
 */
export type WidthTable = readonly number[];

/** The tables of one family by style. */
export interface FamilyTables {
  readonly regular: WidthTable;
  readonly bold: WidthTable;
  readonly italic: WidthTable;
  readonly boldItalic: WidthTable;
}

/**
 * All pairs of a face that share one adjustment (1/1000 em, added to the advance of the first character):
 * the pairs follow one another with nothing between them, two characters each.
 */
export type KerningGroup = readonly [adjustment: number, pairs: string];

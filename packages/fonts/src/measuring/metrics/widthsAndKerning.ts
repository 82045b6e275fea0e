/** Advances in 1/1000 em: of the code points 32 to 126, then 160 to 255, then of `FURTHER_CHARACTERS`. */
export type WidthTable = readonly number[];

/** The tables of one family by style. */
export interface FamilyTables {
  readonly regular: WidthTable;
  readonly bold: WidthTable;
  readonly italic: WidthTable;
  readonly boldItalic: WidthTable;
}

/** All pairs of a face that share one adjustment, in 1/1000 em: two characters each, with nothing between the pairs. */
export type KerningGroup = readonly [adjustment: number, pairs: string];

/** An adjustment is added to the advance of a pair's first character. */
export interface FaceKerning {
  /** Characters that kern alike as the first of a pair: the groups name only the first of each text. */
  readonly firsts: readonly string[];
  /** As `firsts`, for the second of a pair. */
  readonly seconds: readonly string[];
  readonly groups: readonly KerningGroup[];
}

// What Noto Sans Arabic does with certain marks beyond its anchors. All figures are in its font units.
import type { Anchor, ByCode } from "./letterForms";

const [FATHATAN, DAMMATAN, KASRATAN, FATHA, DAMMA, KASRA, SHADDA, SUKUN, SUPERSCRIPT_ALEF] = [
  0x64b, 0x64c, 0x64d, 0x64e, 0x64f, 0x650, 0x651, 0x652, 0x670,
];

const PAIRS: readonly (readonly [first: number, second: number, dx: number, dy: number])[] = [
  [FATHATAN, DAMMATAN, -28, 250],
  [FATHATAN, FATHA, -6, 250],
  [FATHATAN, DAMMA, -18, 250],
  [FATHATAN, SUKUN, 29, 250],
  [FATHATAN, SUPERSCRIPT_ALEF, 78, 250],
  [DAMMATAN, FATHA, 21, 350],
  [DAMMATAN, DAMMA, 9, 350],
  [DAMMATAN, SUKUN, 56, 350],
  [DAMMATAN, SUPERSCRIPT_ALEF, 105, 350],
  [KASRATAN, KASRA, 5, -255],
  [FATHA, DAMMA, -20, 178],
  [FATHA, SUKUN, 27, 178],
  [FATHA, SUPERSCRIPT_ALEF, 76, 178],
  [DAMMA, SUKUN, 52, 362],
  [DAMMA, SUPERSCRIPT_ALEF, 101, 362],
  [SHADDA, FATHATAN, -8, 201],
  [SHADDA, DAMMATAN, -30, 200],
  [SHADDA, FATHA, -8, 200],
  [SHADDA, DAMMA, -20, 200],
  [SHADDA, SUKUN, 27, 200],
  [SHADDA, SUPERSCRIPT_ALEF, 76, 200],
  [SUKUN, SUPERSCRIPT_ALEF, 44, 343],
];

/** Where the second of two neighbouring marks stands from the first, by both decimal code points joined by a comma. */
export const MARK_PAIR_ADJUSTMENTS: ReadonlyMap<string, readonly [dx: number, dy: number]> = new Map(
  PAIRS.map(([first, second, dx, dy]) => [`${first},${second}`, [dx, dy]]),
);

export interface StackedMark {
  /** The point that meets the letter's anchor. */
  readonly anchor: readonly [x: number, y: number];
  readonly attach: readonly Anchor[];
  readonly base: readonly Anchor[];
}

/** The glyphs that draw a shadda together with a kasra or a kasratan. */
export const STACKED_MARK_ANCHORS: Readonly<Record<"kasra" | "kasratan", StackedMark>> = {
  kasra: { anchor: [190, 658], attach: [[7, 190, 658]], base: [[7, 200, 1067]] },
  kasratan: { anchor: [187, 658], attach: [[7, 187, 658]], base: [[7, 168, 1163]] },
};

/** Marks that hang from an anchor of their own under the letters of `FEH_BELOW_ANCHORS`. */
export const FEH_BELOW_MARKS: ReadonlySet<number> = new Set([0x65c, 0x8cf, 0x8d1, 0x8d2, 0x8ed, 0x8ee]);

export const FEH_BELOW_ANCHORS: ByCode<readonly [x: number, y: number]> = {
  1697: [770, -25],
  2235: [770, -25],
  64362: [770, -25],
  64366: [770, -25],
  65233: [770, -25],
  59471: [850, -25],
  59750: [850, -25],
  64363: [850, -25],
  64367: [850, -25],
  65234: [850, -25],
};

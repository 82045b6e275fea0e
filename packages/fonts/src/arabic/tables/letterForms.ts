/** Keyed by code point. */
export type ByCode<Value> = Readonly<Partial<Record<number, Value>>>;

/** Presentation-form code points, 0 where there is none. */
export type LetterForms = readonly [isolated: number, final: number, initial: number, medial: number];

/**
 * A letter without presentation forms: whether it joins on both sides ("D") or only to the letter before it ("R"),
 * and the private codes under which Noto Sans Arabic as we embed it draws its joined forms, 0 where there is none.
 */
export type JoinedLetter = readonly [type: "D" | "R", final: number, initial: number, medial: number];

/**
 * A point in units of Noto Sans Arabic (x to the right of the glyph's origin, y up from the baseline) where marks meet
 * their letter or one another. Only anchors of the same class meet: on letters 0 holds marks above, 4 marks below and
 * 9 the small high marks of the Quran; between marks 7 is above, 4 below, 8 and 5 are second anchors of some vowels.
 */
export type Anchor = readonly [anchorClass: number, x: number, y: number];

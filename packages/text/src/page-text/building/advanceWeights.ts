/** Widths in em of an average sans serif type, for characters whose own advance isn't known. */
const WEIGHTS: readonly (readonly [characters: RegExp, weight: number])[] = [
  [/[ \u00a0]/, 0.28],
  [/[iljI.,:;'!|`]/, 0.25],
  [/[ftr()[\]{}/\\"-]/, 0.35],
  [/[mwMW@]/, 0.85],
  [/[0-9]/, 0.56],
  [/[A-Z]/, 0.68],
  [/\p{ASCII}/u, 0.53],
  [/[\u2e80-\u9fff\uac00-\ud7af\uff00-\uff60]/, 1],
  [/[\u0300-\u036f]/, 0],
];

const OTHER_WEIGHT = 0.56;

export function defaultAdvanceWeight(character: string): number {
  return WEIGHTS.find(([characters]) => characters.test(character))?.[1] ?? OTHER_WEIGHT;
}

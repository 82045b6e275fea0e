/** The flags of form fields (ISO 32000-2, 12.7.4 and 12.7.5) by the position of their bit, counted from 1. */
const FLAG_POSITIONS = {
  readOnly: 1,
  required: 2,
  noExport: 3,
  multiline: 13,
  password: 14,
  noToggleToOff: 15,
  radio: 16,
  pushbutton: 17,
  combo: 18,
  edit: 19,
  sort: 20,
  fileSelect: 21,
  multiSelect: 22,
  doNotSpellCheck: 23,
  doNotScroll: 24,
  comb: 25,
  radiosInUnison: 26,
  richText: 26,
  commitOnSelChange: 27,
} as const;

export type FieldFlag = keyof typeof FLAG_POSITIONS;

/** A field's Ff entry. Throws for a name that is none of the flags. */
export function fieldFlagBits(flags: readonly string[]): number {
  return flags.reduce((bits, flag) => bits | (1 << (positionOf(flag) - 1)), 0);
}

export function hasFieldFlag(flags: number, flag: FieldFlag): boolean {
  return (flags & (1 << (FLAG_POSITIONS[flag] - 1))) !== 0;
}

function positionOf(flag: string): number {
  if (!Object.hasOwn(FLAG_POSITIONS, flag)) throw new Error(`Unknown field flag: ${flag}`);
  return FLAG_POSITIONS[flag as FieldFlag];
}

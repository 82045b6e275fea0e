import type { JoinedLetter } from "../tables/letterForms";
import { JOINED } from "../tables/letters.generated";

/** The codes of the glyphs that draw a shadda together with the kasra or kasratan after it. */
export const STACKED_MARK_CODES = { kasra: 0xe990, kasratan: 0xe991 } as const;

const FIRST_CODE = 0xe800;
const LAST_CODE = STACKED_MARK_CODES.kasratan;

/**
 * A private-use character that the user typed and that has the code of one of our glyphs is moved up by this much
 * before shaping, into plane 15. So after shaping, a code from U+E800 to U+E991 is always the shaper's.
 */
export const PRIVATE_PLANE_OFFSET = 0xe2000;

let lettersByCode: ReadonlyMap<number, number> | null = null;

/** The letter whose joined form a private code draws. */
export function baseOfJoinedCode(code: number): number | null {
  if (code < 0xe000 || code > 0xf8ff) return null;
  lettersByCode ??= joinedCodes();
  return lettersByCode.get(code) ?? null;
}

function joinedCodes(): Map<number, number> {
  const letters = new Map<number, number>();
  for (const [letter, joined] of Object.entries(JOINED)) {
    const [, ...codes] = joined as JoinedLetter;
    for (const code of codes) if (code) letters.set(code, Number(letter));
  }
  return letters;
}

export function isShapingPrivateCode(code: number): boolean {
  return code === STACKED_MARK_CODES.kasra || code === STACKED_MARK_CODES.kasratan || baseOfJoinedCode(code) !== null;
}

/** The private code that the user typed, for a code that was moved to plane 15. */
export function joinedCodeOf(code: number): number | null {
  const typed = code - PRIVATE_PLANE_OFFSET;
  return typed >= FIRST_CODE && typed <= LAST_CODE ? typed : null;
}

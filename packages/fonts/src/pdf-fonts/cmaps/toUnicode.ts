import { surrogatePairCharacter } from "./cidCMap";
import { hexNumber, readCMapProgram } from "./cmapProgram";

const MAX_CHARACTERS = 65_536;
const MAX_RANGE_CODES = 262_144;
const MAX_CODES_PER_RANGE = 256;
/** Four bytes, the longest that a character code can be. */
const MAX_CODE = 0xffff_ffff;
const MAX_CHARACTER = 0x10ffff;

/** Reads a ToUnicode stream the other way round: from each character to the first code that shows it. */
export function parseToUnicode(bytes: Uint8Array | null): Map<number, number> {
  const codes = new Map<number, number>();
  if (!bytes) return codes;
  const { entries } = readCMapProgram(bytes);
  const store = (character: number | null, code: number) => {
    if (character === null || character > MAX_CHARACTER || code > MAX_CODE) return;
    if (codes.size < MAX_CHARACTERS && !codes.has(character)) codes.set(character, code);
  };

  for (const {
    section,
    codes: [code],
    value,
  } of entries) {
    if (section === "bfchar" && value.kind === "string") store(characterOf(value.digits), hexNumber(code));
  }
  let total = 0;
  for (const { section, codes: range, value } of entries) {
    if (section !== "bfrange") continue;
    const [low, high] = range.map(hexNumber);
    const count = Math.max(0, Math.min(high - low + 1, MAX_CODES_PER_RANGE));
    total += count;
    if (total > MAX_RANGE_CODES || codes.size >= MAX_CHARACTERS) break;
    if (value.kind === "list") {
      for (const [i, item] of value.items.slice(0, count).entries()) {
        if (item.kind === "string") store(characterOf(item.digits), low + i);
      }
    }
    const first = value.kind === "string" ? characterOf(value.digits) : null;
    if (first !== null) for (let i = 0; i < count; i++) store(first + i, low + i);
  }
  return codes;
}

/** Null for a text of several characters: no single one stands for its code. */
function characterOf(digits: string): number | null {
  if (digits.length === 8) return surrogatePairCharacter(hexNumber(digits.slice(0, 4)), hexNumber(digits.slice(4)));
  return digits.length === 2 || digits.length === 4 ? hexNumber(digits) : null;
}

import { surrogatePairCharacter } from "./cidCMap";
import { hexNumber, hexPairs, programText, sectionTokens } from "./cmapText";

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
  const text = programText(bytes);
  const store = (character: number | null, code: number) => {
    if (character === null || character > MAX_CHARACTER || code > MAX_CODE) return;
    if (codes.size < MAX_CHARACTERS && !codes.has(character)) codes.set(character, code);
  };

  for (const [code, target] of hexPairs(text, "beginbfchar", "endbfchar")) {
    store(characterOf(target), hexNumber(code));
  }
  let total = 0;
  for (const { low, high, target } of rangeEntries(text)) {
    const count = Math.max(0, Math.min(high - low + 1, MAX_CODES_PER_RANGE));
    total += count;
    if (total > MAX_RANGE_CODES || codes.size >= MAX_CHARACTERS) break;
    if (typeof target !== "string") {
      for (const [i, digits] of target.slice(0, count).entries()) store(characterOf(digits), low + i);
      continue;
    }
    const first = characterOf(target);
    if (first !== null) for (let i = 0; i < count; i++) store(first + i, low + i);
  }
  return codes;
}

/** Null for a text of several characters: no single one stands for its code. */
function characterOf(digits: string): number | null {
  if (digits.length === 8) return surrogatePairCharacter(hexNumber(digits.slice(0, 4)), hexNumber(digits.slice(4)));
  return digits.length === 2 || digits.length === 4 ? hexNumber(digits) : null;
}

interface RangeEntry {
  readonly low: number;
  readonly high: number;
  /** The text of the first code, or one for each code. */
  readonly target: string | readonly string[];
}

/** What a ToUnicode program says of runs of codes. */
export function* rangeEntries(text: string): Generator<RangeEntry> {
  for (const tokens of sectionTokens(text, "beginbfrange", "endbfrange")) {
    let codes: number[] = [];
    let list: string[] | null = null;
    for (const token of tokens) {
      const [low, high] = codes;
      if (token.kind === "hex" && list) {
        if (list.length < MAX_CODES_PER_RANGE) list.push(token.digits);
      } else if (token.kind === "hex" && codes.length < 2) {
        codes.push(hexNumber(token.digits));
      } else if (token.kind === "hex") {
        yield { low, high, target: token.digits };
        codes = [];
      } else if (token.kind === "other" && token.text === "[" && codes.length === 2) {
        list = [];
      } else if (!list) {
        codes = [];
      } else if (token.kind === "other" && token.text === "]") {
        yield { low, high, target: list };
        codes = [];
        list = null;
      }
    }
  }
}

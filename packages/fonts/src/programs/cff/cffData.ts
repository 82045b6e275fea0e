import { viewBytes } from "@quorvel/core/bytes";
import {
  CFF_OPERATORS,
  type CffIndex,
  FIRST_CUSTOM_STRING,
  readCffCharset,
  readCffDict,
  readCffIndex,
} from "./cffStructure";
import { glyphNameToUnicode, STANDARD } from "./glyphNames";

/** What one reading of a CFF program found; null where the program doesn't tell or wasn't asked. */
export interface CffReading {
  /** Glyph to code point, of a name-keyed program. */
  readonly characters: ReadonlyMap<number, number> | null;
  /** The character collection of a CID-keyed program, such as "Japan1". */
  readonly ordering: string | null;
  /** The CID of each glyph of a CID-keyed program. */
  readonly cids: readonly number[] | null;
}

export const MAX_CFF_LENGTH = 4_194_304;

const LIMITS = Object.freeze({
  minLength: 8,
  topDictLength: 4096,
  glyphs: 65_535,
  glyphNameLength: 64,
  orderingLength: 32,
});

const NOTHING: CffReading = { characters: null, ordering: null, cids: null };

/**
 * Reads only what tells the characters of the glyphs: the header, the string tables, the first Top DICT and the
 * charset. Throws for damaged data.
 */
export function readCff(bytes: Uint8Array, wantsCids = false): CffReading {
  if (bytes.length < LIMITS.minLength || bytes.length > MAX_CFF_LENGTH || bytes[0] !== 1) return NOTHING;
  const names = readCffIndex(bytes, bytes[2]);
  const topDicts = readCffIndex(bytes, names.end);
  const topDict = topDicts.item(0);
  if (!topDict || topDict.length > LIMITS.topDictLength) return NOTHING;
  const strings = readCffIndex(bytes, topDicts.end);

  let isSound = true;
  const top = readCffDict(topDict, () => {
    isSound = false;
  });
  const collection = top.get(CFF_OPERATORS.collection);
  if (collection && !wantsCids) return { ...NOTHING, ordering: orderingOf(strings, collection[1] ?? 0) };
  if (!isSound) return NOTHING;
  const [charStrings] = top.get(CFF_OPERATORS.charStrings) ?? [];
  if (charStrings === undefined) return NOTHING;
  const glyphCount = viewBytes(bytes).getUint16(charStrings);
  if (glyphCount < 2 || glyphCount > LIMITS.glyphs) return NOTHING;
  const [charsetAt = 0] = top.get(CFF_OPERATORS.charset) ?? [];
  const charset = charsetOf(bytes, charsetAt, glyphCount);
  if (!charset) return NOTHING;
  if (collection) return { ...NOTHING, cids: charsetAt > 2 ? charset : null };
  return { ...NOTHING, characters: charactersOf(charset, strings) };
}

/** The string id, or the CID, of each glyph; null for the expert charsets, whose names aren't known here. */
function charsetOf(bytes: Uint8Array, offset: number, glyphCount: number): number[] | null {
  if (offset === 0) return Array.from({ length: glyphCount }, (_, glyph) => (STANDARD.has(glyph) ? glyph : 0));
  return offset === 1 || offset === 2 || bytes[offset] > 2 ? null : readCffCharset(bytes, offset, glyphCount);
}

function charactersOf(charset: readonly number[], strings: CffIndex): Map<number, number> {
  const characters = new Map<number, number>();
  charset.forEach((id, glyph) => {
    const codePoint = STANDARD.get(id)?.cp ?? customCharacter(strings.item(id - FIRST_CUSTOM_STRING));
    if (glyph > 0 && codePoint !== null) characters.set(glyph, codePoint);
  });
  return characters;
}

function customCharacter(name: Uint8Array | null): number | null {
  return name && name.length <= LIMITS.glyphNameLength ? glyphNameToUnicode(String.fromCharCode(...name)) : null;
}

function orderingOf(strings: CffIndex, id: number): string | null {
  const ordering = strings.item(id - FIRST_CUSTOM_STRING);
  return ordering && ordering.length >= 1 && ordering.length <= LIMITS.orderingLength
    ? String.fromCharCode(...ordering)
    : null;
}

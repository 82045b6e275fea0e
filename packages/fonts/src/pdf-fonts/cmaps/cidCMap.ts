/** A map from character codes to CIDs, the glyph numbers of a character collection. */
export interface CidCMap {
  /** The width of a character code. */
  readonly bytes: 1 | 2;
  /** One-byte and two-byte codes are mixed: a code up to 255 is one byte, a larger one is two. */
  readonly mixed?: boolean;
  readonly vertical?: boolean;
  /** Codes and CIDs are 0 to 65535. */
  readonly cids: ReadonlyMap<number, number>;
}

/** The largest character code and the largest CID. */
export const MAX_CODE = 0xffff;

/** How many codes the ranges of one CMap may name in all. */
export const MAX_RANGE_CODES = 1_048_576;

/** Adds what a used CMap maps; the CMap's own entries win. */
export function addUsedCids(cids: Map<number, number>, used: CidCMap | null): void {
  for (const [code, cid] of used?.cids ?? []) if (!cids.has(code)) cids.set(code, cid);
}

/** The character of a UTF-16 surrogate pair; null for two units that are none. */
export function surrogatePairCharacter(high: number, low: number): number | null {
  const character = String.fromCharCode(high, low).codePointAt(0)!;
  return character > 0xffff ? character : null;
}

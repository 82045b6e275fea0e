import { type CidCMap, MAX_CODE } from "./cidCMap";
import { orderingUnicodeMap, predefinedCMap } from "./cmapFiles";

/** The codes of one width in bytes that a string may hold. */
export interface Codespace {
  readonly bytes: number;
  /** The first and the last code. */
  readonly low: number;
  readonly high: number;
}

/** A predefined CMap with the text of its codes. */
export interface CMapUnicodeTable {
  readonly codespaces: readonly Codespace[];
  /** One character each. */
  readonly unicode: ReadonlyMap<number, string>;
  readonly cids: ReadonlyMap<number, number>;
}

export function cidCMapUnicode(name: string, ordering: string | null): CMapUnicodeTable | null {
  const characters = orderingUnicodeMap(ordering);
  const cmap = characters && predefinedCMap(name);
  if (!cmap) return null;
  const unicode = new Map<number, string>();
  for (const [code, cid] of cmap.cids) {
    const character = characters.get(cid);
    if (character && !isSurrogate(character)) unicode.set(code, String.fromCodePoint(character));
  }
  return { codespaces: codespacesOf(cmap), unicode, cids: cmap.cids };
}

function isSurrogate(codePoint: number): boolean {
  return codePoint >= 0xd800 && codePoint <= 0xdfff;
}

/** In a mixed CMap, the bytes that start no two-byte code are the one-byte codes. */
function codespacesOf({ bytes, mixed, cids }: CidCMap): Codespace[] {
  const leads = new Set<number>();
  for (const code of cids.keys()) if (code > 0xff) leads.add(code >> 8);
  if (leads.size === 0) return [{ bytes, low: 0, high: bytes === 2 ? MAX_CODE : 0xff }];
  if (!mixed) return [{ bytes: 2, low: 0, high: MAX_CODE }];

  const ranges: Codespace[] = [];
  for (let low = 0; low <= 0xff; low++) {
    if (leads.has(low)) continue;
    let high = low;
    while (high < 0xff && !leads.has(high + 1)) high++;
    ranges.push({ bytes: 1, low, high });
    low = high;
  }
  return [...ranges, { bytes: 2, low: Math.min(...leads) * 256, high: Math.max(...leads) * 256 + 0xff }];
}

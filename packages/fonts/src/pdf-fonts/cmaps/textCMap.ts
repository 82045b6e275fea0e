import { addUsedCids, type CidCMap, MAX_CODE, MAX_RANGE_CODES } from "./cidCMap";
import { hexNumber, hexPairs, programText, sectionTokens } from "./cmapText";

/** Reads a CMap program. `base` is the CMap that it uses. */
export function parseTextCMap(bytes: Uint8Array | null, base: CidCMap | null = null): CidCMap | null {
  if (!bytes) return null;
  const text = programText(bytes);
  const codeBytes = codeBytesOf(text, base);
  if (!codeBytes) return null;

  const largest = 256 ** codeBytes - 1;
  const cids = new Map<number, number>();
  const add = (code: number, cid: number) => {
    if (!cids.has(code)) cids.set(code, cid);
  };
  for (const { codes, cid } of cidEntries(text, "cidchar", 1)) {
    if (codes[0] <= largest && cid <= MAX_CODE) add(codes[0], cid);
  }
  let left = MAX_RANGE_CODES;
  for (const { codes, cid } of cidEntries(text, "cidrange", 2)) {
    const [low, high] = codes;
    if (left === 0) break;
    if (high < low || high > largest || cid > MAX_CODE) continue;
    const count = Math.min(high - low, MAX_CODE - cid, left - 1) + 1;
    for (let i = 0; i < count; i++) add(low + i, cid + i);
    left -= count;
  }
  addUsedCids(cids, base);
  return cids.size > 0 ? { bytes: codeBytes, cids } : null;
}

/** Null unless all codespaces have one width, of one or two bytes, which is also that of the used CMap. */
function codeBytesOf(text: string, base: CidCMap | null): 1 | 2 | null {
  const widths = new Set<number>();
  for (const [low, high] of hexPairs(text, "begincodespacerange", "endcodespacerange")) {
    widths.add(low.length).add(high.length);
  }
  if (widths.size === 0) return base?.bytes ?? null;
  const bytes = widths.size > 1 ? null : widths.has(2) ? 1 : widths.has(4) ? 2 : null;
  return base && base.bytes !== bytes ? null : bytes;
}

interface CidEntry {
  readonly codes: readonly number[];
  readonly cid: number;
}

/** The entries that are `length` codes and a CID. */
function* cidEntries(text: string, keyword: "cidchar" | "cidrange", length: number): Generator<CidEntry> {
  for (const tokens of sectionTokens(text, `begin${keyword}`, `end${keyword}`)) {
    let codes: number[] = [];
    for (const token of tokens) {
      if (token.kind === "hex") {
        codes = [...codes, hexNumber(token.digits)].slice(-length);
        continue;
      }
      if (token.kind === "number" && codes.length === length) yield { codes, cid: token.value };
      codes = [];
    }
  }
}

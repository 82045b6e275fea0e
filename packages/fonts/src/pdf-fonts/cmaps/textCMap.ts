/*
 * Turns a CMap program into a map from character codes to CIDs, for codes of a single width. That
 * width is settled first, since it bounds the codes that are accepted. Single codes are stored
 * before ranges and the first CID stored for a code stays, so a single code overrides a range that
 * covers it.
 */
import { addUsedCids, type CidCMap, MAX_CODE, MAX_RANGE_CODES } from "./cidCMap";
import { type CMapEntry, hexNumber, readCMapProgram } from "./cmapProgram";

/** Reads a CMap program. `base` is the CMap that it uses. */
export function parseTextCMap(bytes: Uint8Array | null, base: CidCMap | null = null): CidCMap | null {
  if (!bytes) return null;
  const { entries } = readCMapProgram(bytes);
  const codeBytes = codeBytesOf(entries, base);
  if (!codeBytes) return null;

  const largest = 256 ** codeBytes - 1;
  const cids = new Map<number, number>();
  const add = (code: number, cid: number) => {
    if (!cids.has(code)) cids.set(code, cid);
  };
  for (const { codes, cid } of cidEntries(entries, "cidchar")) {
    if (codes[0] <= largest && cid <= MAX_CODE) add(codes[0], cid);
  }
  let left = MAX_RANGE_CODES;
  for (const { codes, cid } of cidEntries(entries, "cidrange")) {
    const [low, high] = codes;
    if (left === 0) break;
    if (high < low || high > largest || cid > MAX_CODE) continue;
    // Each limit is a distance to the last step allowed, hence the 1 added: codes 5 to 7 give 2 +
    // 1 = 3. The checks above keep all three at zero or more, so `left` never falls below 0.
    const count = Math.min(high - low, MAX_CODE - cid, left - 1) + 1;
    for (let i = 0; i < count; i++) add(low + i, cid + i);
    left -= count;
  }
  addUsedCids(cids, base);
  return cids.size > 0 ? { bytes: codeBytes, cids } : null;
}

/** Null unless all codespaces have one width, of one or two bytes, which is also that of the used CMap. */
function codeBytesOf(entries: readonly CMapEntry[], base: CidCMap | null): 1 | 2 | null {
  const widths = new Set<number>();
  for (const { section, codes, value } of entries) {
    // Counted in hex digits, two to a byte. Both ends are added, so a range whose ends differ in
    // length is refused too.
    if (section === "codespacerange" && value.kind === "string") widths.add(codes[0].length).add(value.digits.length);
  }
  if (widths.size === 0) return base?.bytes ?? null;
  const bytes = widths.size > 1 ? null : widths.has(2) ? 1 : widths.has(4) ? 2 : null;
  return base && base.bytes !== bytes ? null : bytes;
}

function* cidEntries(
  entries: readonly CMapEntry[],
  wanted: "cidchar" | "cidrange",
): Generator<{ readonly codes: readonly number[]; readonly cid: number }> {
  for (const { section, codes, value } of entries) {
    if (section === wanted && value.kind === "number") yield { codes: codes.map(hexNumber), cid: value.value };
  }
}

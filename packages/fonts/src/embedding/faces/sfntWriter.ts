import { tableChecksum } from "../../programs/truetype/sfnt";

export function uint16Bytes(values: readonly number[]): Uint8Array {
  const bytes = new Uint8Array(2 * values.length);
  const view = new DataView(bytes.buffer);
  values.forEach((value, i) => {
    view.setUint16(2 * i, value);
  });
  return bytes;
}

/** searchRange, entrySelector and rangeShift of a sorted list whose entries are `size` bytes long. */
export function searchFields(count: number, size: number): [range: number, selector: number, shift: number] {
  const selector = Math.floor(Math.log2(count));
  const range = size * 2 ** selector;
  return [range, selector, size * count - range];
}

export function paddedLength(length: number): number {
  return (length + 3) & ~3;
}

/** Subtracting the sum of the whole file from this gives the checksum adjustment. */
const CHECKSUM_MAGIC = 0xb1b0afba;
const CHECKSUM_ADJUSTMENT = 8;

/** A TrueType file of these tables; the checksum adjustment in `head` must be 0 and is set here. */
export function writeSfnt(tables: ReadonlyMap<string, Uint8Array>): Uint8Array {
  const sorted = [...tables].sort(([a], [b]) => (a < b ? -1 : 1));
  const directoryEnd = 12 + 16 * sorted.length;
  const length = sorted.reduce((sum, [, table]) => sum + paddedLength(table.length), directoryEnd);
  const bytes = new Uint8Array(length);
  const view = new DataView(bytes.buffer);
  bytes.set(uint16Bytes([1, 0, sorted.length, ...searchFields(sorted.length, 16)]));

  let offset = directoryEnd;
  let head = 0;
  sorted.forEach(([tag, table], i) => {
    const entry = 12 + 16 * i;
    for (let k = 0; k < 4; k++) view.setUint8(entry + k, tag.charCodeAt(k));
    view.setUint32(entry + 4, tableChecksum(table));
    view.setUint32(entry + 8, offset);
    view.setUint32(entry + 12, table.length);
    bytes.set(table, offset);
    if (tag === "head") head = offset;
    offset += paddedLength(table.length);
  });
  view.setUint32(head + CHECKSUM_ADJUSTMENT, CHECKSUM_MAGIC - tableChecksum(bytes));
  return bytes;
}

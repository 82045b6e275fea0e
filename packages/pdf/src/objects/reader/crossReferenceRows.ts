import { isCount } from "@quorvel/core/isCount";

const MAX_FIELD_WIDTH = 8;

export type RowVisitor = (num: number, type: number, second: number, third: number) => void;

/**
 * Hands over the rows of a cross-reference stream. `widths` are those of their three fields, `ranges` the first object
 * numbers and counts in turn, as the stream's dictionary gives them. False when rows are missing, can't be used or are
 * more than `most`.
 */
export function visitRows(
  data: Uint8Array,
  widths: readonly unknown[],
  ranges: readonly unknown[],
  most: number,
  visit: RowVisitor,
): boolean {
  if (widths.length < 3 || !widths.every((width) => isCount(width) && width <= MAX_FIELD_WIDTH)) return false;
  const [typeWidth, secondWidth, thirdWidth] = widths as number[];
  const rowBytes = typeWidth + secondWidth + thirdWidth;
  if (rowBytes === 0) return false;
  const end = Math.min(Math.floor(data.length / rowBytes), most) * rowBytes;
  let at = 0;
  for (let i = 0; i + 1 < ranges.length; i += 2) {
    const [first, count] = [ranges[i], ranges[i + 1]];
    if (!isCount(first) || !isCount(count)) return false;
    for (let num = first; num < first + count; num++, at += rowBytes) {
      if (at >= end) return false;
      const type = typeWidth === 0 ? 1 : fieldAt(data, at, typeWidth);
      const second = fieldAt(data, at + typeWidth, secondWidth);
      visit(num, type, second, fieldAt(data, at + typeWidth + secondWidth, thirdWidth));
    }
  }
  return true;
}

function fieldAt(data: Uint8Array, at: number, width: number): number {
  let field = 0;
  for (let i = at; i < at + width; i++) field = field * 256 + data[i];
  return field;
}

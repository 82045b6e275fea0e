import type { DisplayRow } from "@app/markuplist/table-model/contents";

export function markupIds(lines: readonly DisplayRow[]): string[] {
  return lines.flatMap((line) => (line.kind === "markup" ? line.row.id : []));
}

/** Everything from one markup to the other; the target alone when the other isn't in the list. */
export function rangeBetween(order: readonly string[], anchor: string | null, target: string): readonly string[] {
  const to = order.indexOf(target);
  if (to < 0) return [];
  const from = anchor === null ? -1 : order.indexOf(anchor);
  if (from < 0) return [target];
  return order.slice(Math.min(from, to), Math.max(from, to) + 1);
}

export function toggleId(ids: readonly string[], id: string): readonly string[] {
  return ids.includes(id) ? ids.filter((other) => other !== id) : [...ids, id];
}

/** The next line with a markup on the way; null at the end. */
export function nextRowIndex(lines: readonly DisplayRow[], from: number, step: 1 | -1): number | null {
  for (let index = from + step; index >= 0 && index < lines.length; index += step) {
    if (lines[index]!.kind === "markup") return index;
  }
  return null;
}

/** The line that a key goes to from another; undefined for other keys, null where there is none. */
export function lineAfterKey(lines: readonly DisplayRow[], from: number, key: string): number | null | undefined {
  switch (key) {
    case "ArrowDown":
      return nextRowIndex(lines, from, 1);
    case "ArrowUp":
      return nextRowIndex(lines, from, -1);
    case "Home":
      return nextRowIndex(lines, -1, 1);
    case "End":
      return nextRowIndex(lines, lines.length, -1);
    default:
      return undefined;
  }
}

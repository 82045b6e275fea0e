import type { WorkLimit } from "@quorvel/core/workLimit";
import type { Block } from "./blocks";
import { overlapOf } from "./lineExtent";

const MAX_ORDERED_BLOCKS = 60;

export function byFirstLine(blocks: readonly Block[]): Block[] {
  return blocks.toSorted((a, b) => a.first - b.first);
}

/** Orders blocks that no straight cut parts: each comes after all that must be read before it. */
export function orderByPrecedence(blocks: readonly Block[], rightToLeft: boolean, work: WorkLimit): Block[] {
  const sorted = byFirstLine(blocks);
  if (sorted.length > MAX_ORDERED_BLOCKS || !work.spend(sorted.length ** 3)) return sorted;

  const earlier = new Map(
    sorted.map((block) => [block, sorted.filter((other) => precedes(other, block, sorted, rightToLeft))]),
  );
  const ordered: Block[] = [];
  const waiting = new Set(sorted);
  while (waiting.size > 0) {
    const next = [...waiting].find((block) => !earlier.get(block)?.some((other) => waiting.has(other)));
    if (!next) return [...ordered, ...waiting];
    ordered.push(next);
    waiting.delete(next);
  }
  return ordered;
}

function precedes(a: Block, b: Block, all: readonly Block[], rightToLeft: boolean): boolean {
  if (a === b) return false;
  if (overlapOf(a, b) > 0) return a.maxBase > b.maxBase;
  const isBefore = rightToLeft ? a.lo >= b.hi : a.hi <= b.lo;
  return isBefore && !all.some((other) => parts(other, a, b));
}

/** A block that lies between two others in height and reaches over both keeps them from being neighbours. */
function parts(other: Block, a: Block, b: Block): boolean {
  if (other === a || other === b || overlapOf(other, a) <= 0 || overlapOf(other, b) <= 0) return false;
  const middle = middleBase(other);
  const [low, high] = [middleBase(a), middleBase(b)].sort((x, y) => x - y);
  return middle > low && middle < high;
}

function middleBase({ minBase, maxBase }: Block): number {
  return (minBase + maxBase) / 2;
}

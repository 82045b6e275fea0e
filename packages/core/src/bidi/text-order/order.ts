/** The places of the text's parts from left to right as they are shown (rule L2). */
export function visualOrder(levels: ArrayLike<number>): number[] {
  const order = Array.from(levels, (_, index) => index);
  let highest = 0;
  let lowestOdd = Number.POSITIVE_INFINITY;
  for (const index of order) {
    const level = levels[index];
    highest = Math.max(highest, level);
    if (level % 2 === 1) lowestOdd = Math.min(lowestOdd, level);
  }
  for (let level = highest; level >= lowestOdd; level--) reverseRuns(order, (index) => levels[index] >= level);
  return order;
}

function reverseRuns(order: number[], belongs: (index: number) => boolean): void {
  for (let start = 0, end = 0; start < order.length; start = end + 1) {
    end = start;
    while (end < order.length && belongs(order[end])) end++;
    for (let left = start, right = end - 1; left < right; left++, right--) {
      [order[left], order[right]] = [order[right], order[left]];
    }
  }
}

/** The order of a line's runs, given one level for each run. */
export function visualRunOrder(levels: ArrayLike<number>): number[] {
  return visualOrder(levels);
}

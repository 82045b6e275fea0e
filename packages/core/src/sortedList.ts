/**
 * The index of the first item that passes the test, or the length of the list when none does. The list must be sorted so
 * that all items behind one that passes do so, too.
 */
export function firstIndexInSorted<Item>(sorted: readonly Item[], passes: (item: Item) => boolean): number {
  let [low, high] = [0, sorted.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (passes(sorted[middle]!)) high = middle;
    else low = middle + 1;
  }
  return low;
}

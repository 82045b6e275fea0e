/** The indexes of the items that are there and pass the test, the current item's first. */
export function matchingIndexes<Item>(
  items: readonly (Item | null | undefined)[],
  test: (item: Item) => boolean,
  current: Item | null | undefined,
): number[] {
  const indexes = items.flatMap((item, index) => (item !== null && item !== undefined && test(item) ? [index] : []));
  const isCurrent = (index: number) => items[index] === current;
  return [...indexes.filter(isCurrent), ...indexes.filter((index) => !isCurrent(index))];
}

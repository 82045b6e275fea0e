/** Moves what is recorded by page index to the pages' new indices; `dropped` lists old pages that are gone. */
export function remapPageMap<Value>(
  map: ReadonlyMap<number, Value>,
  newIndexOfOldPage: ReadonlyMap<number, number>,
): { readonly held: Map<number, Value>; readonly dropped: number[] } {
  const held = new Map<number, Value>();
  const dropped: number[] = [];
  for (const [page, value] of map) {
    const index = newIndexOfOldPage.get(page);
    if (index === undefined) dropped.push(page);
    else held.set(index, value);
  }
  return { held, dropped };
}

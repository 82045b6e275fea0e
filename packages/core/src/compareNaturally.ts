/** Making it takes the browser a while, so that it isn't made before it is needed. */
let collator: Intl.Collator | undefined;

/** Room 2 comes before Room 10. */
export function compareNaturally(a: string, b: string): number {
  collator ??= new Intl.Collator("en", { numeric: true });
  return collator.compare(a, b);
}

const order = new Intl.Collator("en", { numeric: true, sensitivity: "base" });

/** Room 2 comes before Room 10; case and accents make no difference. */
export function compareNames(a: string, b: string): number {
  return order.compare(a, b);
}

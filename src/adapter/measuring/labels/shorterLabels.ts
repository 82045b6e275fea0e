/** Both texts hold the same numbers, and the new one needs fewer characters for them. */
export function isShorterReformat(before: string, after: string): boolean {
  return after.length < before.length && plainNumbers(before) === plainNumbers(after);
}

/** With every number in its shortest form: "1,234.50 m" gives "1234.5 m". */
function plainNumbers(text: string): string {
  return text.replace(/\d{1,3}(?:,\d{3})+(?:\.\d+)?(?!\d)|\d+(?:\.\d+)?/g, (number) =>
    String(Number(number.replaceAll(",", ""))),
  );
}

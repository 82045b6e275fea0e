/**
 * The families that the page itself draws with, in its interface and in markups: a file must not change their look.
 * A family that the page starts to use belongs here too.
 */
const PAGE_FAMILIES: ReadonlySet<string> = new Set(
  [
    ["Inter", "Inter Variable", "Roboto", "Open Sans", "Nunito", "Roboto Mono", "Carlito", "Caladea"],
    ["Noto Sans Arabic", "Noto Sans Hebrew", "Noto Sans JP", "Noto Sans KR", "Noto Sans SC"],
    ["QV Sign Dancing", "QV Sign Vibes", "QV Sign Caveat"],
    ["Helvetica", "Arial", "Liberation Sans", "Nimbus Sans", "Nimbus Sans L", "Calibri"],
    ["Times", "Times New Roman", "Liberation Serif", "Nimbus Roman", "Nimbus Roman No9 L", "Cambria"],
    ["Courier", "Courier New", "Liberation Mono", "Nimbus Mono PS", "Nimbus Mono L"],
  ]
    .flat()
    .map((family) => family.toLowerCase()),
);

/** Families are compared as style sheets do, without regard to case. */
export function isPageFamily(family: string): boolean {
  return PAGE_FAMILIES.has(family.toLowerCase());
}

const REPLACEMENTS: readonly (readonly [RegExp, string])[] = [
  [/[\u2018\u2019\u201a\u2032]/g, "'"],
  [/[\u201c\u201d\u201e\u2033]/g, '"'],
  [/[\u2010-\u2015\u2212]/g, "-"],
  [/\u2026/g, "..."],
  [/[\u00a0\t\r]/g, " "],
];

/** The text with plain signs in place of those that not every printer has. */
export function printable(text: string): string {
  return REPLACEMENTS.reduce((replaced, [pattern, replacement]) => replaced.replace(pattern, replacement), text);
}

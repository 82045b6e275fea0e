/** U+2010 to U+2015, the minus sign, and the small and the full-width hyphen. */
const HYPHENS = /[\u2010-\u2015\u2212\ufe58\ufe63\uff0d]/g;

/** Sheets are numbered with hyphens that no keyboard has: whoever types 200-00 means these, too. */
export function withPlainHyphens(text: string): string {
  return text.replace(HYPHENS, "-");
}

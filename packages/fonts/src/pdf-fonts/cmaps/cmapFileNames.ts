/** The CMaps whose CIDs are the codes themselves; they are built in. */
export const IDENTITY_CMAPS: ReadonlySet<string> = new Set(["Identity-H", "Identity-V"]);

/** The names that CMaps have in PDF files and, with an extension, as files beside the page. */
export function isCMapFileName(name: string): boolean {
  return /^[A-Za-z\d][A-Za-z\d.-]{0,63}$/.test(name);
}

const ORDERINGS: ReadonlySet<string> = new Set(["Japan1", "GB1", "CNS1", "Korea1"]);

/** The file that gives the characters of a collection's CIDs; null for a collection that has none. */
export function unicodeFileName(ordering: string | null): string | null {
  return ordering !== null && ORDERINGS.has(ordering) ? `Adobe-${ordering}-UCS2` : null;
}

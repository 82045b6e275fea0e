const SHOWN = 5;
const MAX_NOTE = 120;

/** Tells in a few words what could not come along; empty when everything did. */
export function leftOutNote(notes: readonly string[]): string {
  if (notes.length === 0) return "";
  const shown = notes.slice(0, SHOWN).map((note) => note.slice(0, MAX_NOTE));
  const more = notes.length > SHOWN ? ` and ${notes.length - SHOWN} more` : "";
  return ` Left out: ${shown.join(", ")}${more}.`;
}

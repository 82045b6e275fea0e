/**
 * Maps the first name in a CSS font list to one of a small set of families, going from exact names
 * to looser patterns. Null means that no pattern fits, and parseRichText then leaves the family
 * unset.
 */
const MAX_NAME_LENGTH = 64;

const FAMILY_OF_NAME: ReadonlyMap<string, string> = new Map([
  ["helvetica", "Helvetica"],
  ["arial", "Helvetica"],
  ["arimo", "Helvetica"],
  ["liberation sans", "Helvetica"],
  ["nimbus sans", "Helvetica"],
  ["inter", "Inter"],
  ["inter variable", "Inter"],
  ["roboto", "Roboto"],
  ["open sans", "Open Sans"],
  ["roboto mono", "Roboto Mono"],
  ["carlito", "Carlito"],
  ["calibri", "Carlito"],
  ["caladea", "Caladea"],
  ["cambria", "Caladea"],
]);

const SERIF_NAMES = /^(?:times|georgia|garamond|book antiqua|palatino|liberation serif|nimbus roman|tinos)|^serif$/;
const FIXED_WIDTH_NAMES =
  /^(?:courier|consolas|menlo|monaco|lucida console|liberation mono|nimbus mono|cousine)|^monospace$|\bmono\b/;

/** The family that text in the first font of a CSS family list is drawn with, or null when there is none like it. */
export function standardFamily(list: string): string | null {
  const first = list.split(",", 1)[0].trim();
  // Takes off one quote at each end, so "Book Antiqua" in quotes is looked up as book antiqua.
  const name = first.replace(/^["']/, "").replace(/["']$/, "").trim().toLowerCase();
  if (name === "" || name.length > MAX_NAME_LENGTH) return null;
  const known = FAMILY_OF_NAME.get(name);
  if (known) return known;
  if (/^helvetica\b/.test(name)) return "Helvetica";
  // Must come before the serif patterns, since the last one also finds serif inside sans-serif.
  // Names such as open sans have already returned from the map.
  if (name.includes("sans")) return null;
  if (SERIF_NAMES.test(name)) return "Times New Roman";
  if (FIXED_WIDTH_NAMES.test(name)) return "Courier New";
  return /\bserif\b/.test(name) ? "Times New Roman" : null;
}

import { isDictValue, isRefValue, type PdfDict, type PdfValue } from "../../objects/syntax/pdfValue";

const MAX_DEPTH = 4;
const MAX_ELEMENTS = 64;

/** Entries that lead from an annotation or a field to others, to pages and to actions. */
export const NEIGHBOUR_KEYS: readonly string[] = [
  "P",
  "Annots",
  "Fields",
  "Kids",
  "Dest",
  "A",
  "AA",
  "Next",
  "Last",
  "First",
  "Prev",
];

/** Entries that lead from an object to its surroundings, not to its parts. */
const LINK_KEYS: ReadonlySet<string> = new Set([
  ...NEIGHBOUR_KEYS,
  "Pages",
  "Outlines",
  "Names",
  "StructTreeRoot",
  "StructParent",
  "Metadata",
  "OpenAction",
  "Threads",
  "Dests",
  "PageLabels",
]);

/**
 * A dictionary's entries that hold its parts. `key` is the one that the dictionary itself stands under: the normal
 * appearance of an annotation is left out, since it can be as large as a page.
 */
export function partsOf(dict: PdfDict, key: string): [string, PdfValue][] {
  return [...dict.entries].filter(([name]) => !LINK_KEYS.has(name) && !(name === "N" && key === "AP"));
}

/** Adds the numbers of the objects that a value refers to, until the list holds `max`. */
export function collectReferences(value: PdfValue, numbers: number[], max: number, depth = 0, key = ""): void {
  if (depth > MAX_DEPTH || numbers.length >= max) return;
  if (isRefValue(value)) numbers.push(value.num);
  else if (Array.isArray(value)) {
    for (const member of value.slice(0, MAX_ELEMENTS)) collectReferences(member, numbers, max, depth + 1);
  } else if (isDictValue(value)) {
    for (const [name, part] of partsOf(value, key)) collectReferences(part, numbers, max, depth + 1, name);
  }
}

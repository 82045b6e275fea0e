import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { forEachDictionary } from "../content/streams";
import { entryOf, nameEntry, numberEntry } from "../frame";

const MAX_NAMED = 6;

/** Names what may let other things show through: opacity, soft masks, blending and pages that are mixed as a group. */
export function findTransparency(document: PDFDocument): string[] {
  const found = new Set<string>();
  const isWhole = forEachDictionary(document, (dict, ref) => {
    if (found.size >= MAX_NAMED) return;
    const label = ref ? `${ref}` : "an object";
    const isOpaque = ["ca", "CA"].every((key) => (numberEntry(dict, key) ?? 1) >= 1);
    if (!isOpaque) found.add(`${label} opacity`);
    const mask = entryOf(dict, "SMask");
    if (mask !== undefined && mask.toString() !== "/None") found.add(`${label} soft mask`);
    if (!["Normal", "Compatible", null].includes(nameEntry(dict, "BM"))) found.add(`${label} blend mode`);
    if (nameEntry(dict, "Type") === "Page" && entryOf(dict, "Group") !== undefined) {
      found.add(`${label} page transparency group`);
    }
  });
  if (!isWhole) found.add("objects that were not read");
  return [...found].slice(0, MAX_NAMED);
}

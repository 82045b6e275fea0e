import { dictEntry, entryOf, nameEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFArray, type PDFDocument, PDFName, type PDFObject } from "@quorvel/pdf/library/pdfLibrary";
import { forEachDictionary } from "../content/streams/dictionaryWalk";

const MAX_NAMED = 6;

/**
 * Names what may let other things show through: opacity, soft masks, blending and pages that are mixed as a group. A group
 * alone lets nothing through.
 */
export function findTransparency(document: PDFDocument, countsGroups = true): string[] {
  const found = new Set<string>();
  const isWhole = forEachDictionary(document, (dict, ref) => {
    if (found.size >= MAX_NAMED) return;
    const label = ref ? `${ref}` : "an object";
    const isOpaque = ["ca", "CA"].every((key) => (numberEntry(dict, key) ?? 1) >= 1);
    if (!isOpaque) found.add(`${label} opacity`);
    const mask = entryOf(dict, "SMask");
    if (mask !== undefined && mask.toString() !== "/None") found.add(`${label} soft mask`);
    if (isBlended(entryOf(dict, "BM"))) found.add(`${label} blend mode`);
    if (!countsGroups || entryOf(dict, "Group") === undefined) return;
    if (nameEntry(dict, "Type") === "Page") found.add(`${label} page transparency group`);
    else if (nameEntry(dictEntry(dict, "Group") ?? dict, "S") === "Transparency") found.add(`${label} group`);
  });
  if (!isWhole) found.add("objects that were not read");
  return [...found].slice(0, MAX_NAMED);
}

const OPAQUE = ["Normal", "Compatible"].map((name) => PDFName.of(name));

/** Readers take the first mode of a list that they know. */
function isBlended(mode: PDFObject | undefined): boolean {
  if (mode instanceof PDFArray) return mode.asArray().some((_, index) => isBlended(mode.lookup(index)));
  return mode instanceof PDFName && !OPAQUE.includes(mode);
}

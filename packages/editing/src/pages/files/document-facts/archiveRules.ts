/** What files that are kept for good may not hold. The check finds it, the conversion takes it out. */

import { entryOf, nameEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFArray, PDFDict, PDFName, type PDFObject, PDFStream } from "@quorvel/pdf/library/pdfLibrary";

const FORBIDDEN_ACTIONS = new Set([
  "Launch",
  "Sound",
  "Movie",
  "ResetForm",
  "ImportData",
  "Hide",
  "SetOCGState",
  "Rendition",
  "Trans",
  "GoTo3DView",
  "JavaScript",
]);
const PAGE_TURNS = ["NextPage", "PrevPage", "FirstPage", "LastPage"];

export function isForbiddenAction(value: PDFObject | undefined): value is PDFDict {
  if (!(value instanceof PDFDict)) return false;
  const kind = nameEntry(value, "S");
  // Headings and paragraphs of tagged files have an S as well, and a parent.
  if (kind === null || value.has(PDFName.of("P"))) return false;
  if (kind === "Named") return !PAGE_TURNS.includes(nameEntry(value, "N") ?? "");
  return FORBIDDEN_ACTIONS.has(kind);
}

const TRIGGER_HOLDERS = ["Catalog", "Page", "Annot"];
/** What actions can wait for, by the names of their entries. */
const TRIGGERS = new Set("E X D U Fo Bl PO PC PV PI O C K F V WC WS DS WP DP".split(" "));

/**
 * Whether a dictionary has actions that run by themselves: when a page opens, or the pointer passes. In lists of fonts and
 * the like the same key is but a name.
 */
export function hasTriggers(dict: PDFDict): boolean {
  const triggers = entryOf(dict, "AA");
  if (triggers === undefined) return false;
  if (TRIGGER_HOLDERS.includes(nameEntry(dict, "Type") ?? "")) return true;
  if (!(triggers instanceof PDFDict)) return false;
  return triggers.keys().every((key) => TRIGGERS.has(key.decodeText()) && !(triggers.lookup(key) instanceof PDFArray));
}

/** Whether an entry changes the colours of what is drawn on the way to a device. */
export function isTransferFunction(state: PDFDict, key: "TR" | "TR2"): boolean {
  const value = entryOf(state, key);
  if (key === "TR2" && value === PDFName.of("Default")) return false;
  // The function of a soft mask belongs to the drawing.
  return !["Luminosity", "Alpha"].includes(nameEntry(state, "S") ?? "") && isFunction(value);
}

/** Whether a graphics state asks for printing dots of a kind, or by a name, that another device may not have. */
export function isOddHalftone(state: PDFDict): boolean {
  const value = entryOf(state, "HT");
  const halftone = value instanceof PDFStream ? value.dict : value;
  if (!(halftone instanceof PDFDict) || !halftone.has(PDFName.of("HalftoneType"))) return false;
  return ![1, 5].includes(numberEntry(halftone, "HalftoneType") ?? 0) || halftone.has(PDFName.of("HalftoneName"));
}

function isFunction(value: PDFObject | undefined): boolean {
  if (value instanceof PDFName) return value === PDFName.of("Identity") || value === PDFName.of("Default");
  if (value instanceof PDFArray)
    return value.size() === 4 && value.asArray().every((_, at) => isFunction(value.lookup(at)));
  const dict = value instanceof PDFStream ? value.dict : value;
  return dict instanceof PDFDict && dict.has(PDFName.of("FunctionType"));
}

/** The flags of an annotation. */
export const FLAGS = { invisible: 1, hidden: 2, print: 4, noView: 32, toggleNoView: 256 } as const;

/** The layers of a document that a configuration's list leaves out; none where it has no list. */
export function unlistedLayers(properties: PDFDict, configuration: PDFDict): PDFObject[] {
  const { context } = properties;
  const order = entryOf(configuration, "Order");
  const groups = entryOf(properties, "OCGs");
  if (!(order instanceof PDFArray) || !(groups instanceof PDFArray)) return [];
  const listed = new Set<PDFObject>();
  const pending: PDFObject[] = [order];
  for (let value = pending.pop(); value; value = pending.pop()) {
    if (listed.has(value)) continue;
    listed.add(value);
    const list = context.lookup(value);
    if (list instanceof PDFArray) pending.push(...list.asArray());
  }
  return groups.asArray().filter((group) => context.lookup(group) instanceof PDFDict && !listed.has(group));
}

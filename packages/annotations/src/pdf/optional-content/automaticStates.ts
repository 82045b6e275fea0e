import { PDFArray, PDFDict, PDFName, type PDFObject, PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { dictEntry, dictsEntry, nameEntry } from "../page-measures/readEntries";

/** What a layer can be switched for: a screen or paper. */
type LayerUse = "View" | "Print";

const MAX_STATES = 1000;
const MAX_STATE_LAYERS = 100_000;

/** The layers that a file switches as they ask for this use, by its default configuration. What others ask for doesn't count. */
export function automaticLayers(configuration: PDFDict, use: LayerUse): ReadonlySet<PDFRef> {
  const layers = new Set<PDFRef>();
  let left = MAX_STATES;
  for (const state of dictsEntry(configuration, "AS")) {
    if (left-- <= 0) break;
    const categories = state.lookup(PDFName.of("Category"));
    const isOfUse = categories instanceof PDFArray && categories.asArray().includes(PDFName.of(use));
    if (!isOfUse || nameEntry(state, "Event") !== use) continue;
    const listed = state.lookup(PDFName.of("OCGs"));
    const entries = listed instanceof PDFArray ? listed.asArray().slice(0, MAX_STATE_LAYERS) : [];
    for (const entry of entries) if (entry instanceof PDFRef) layers.add(entry);
  }
  return layers;
}

/** Whether a layer asks to be there on a screen or on paper; null where it doesn't say. */
export function wishOf(layer: PDFObject | undefined, use: LayerUse): boolean | null {
  const usage = layer instanceof PDFDict ? dictEntry(layer, "Usage") : null;
  const wish = usage && dictEntry(usage, use);
  const state = wish && nameEntry(wish, `${use}State`);
  return state === "ON" || state === "OFF" ? state === "ON" : null;
}

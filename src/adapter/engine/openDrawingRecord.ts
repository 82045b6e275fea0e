/*
 * Builds the starting state of an open drawing from the drawing and its PDF document: what has
 * still to be read is null or empty, and the two promises are already settled, so code that awaits
 * them goes on without waiting for a reading.
 */
import type { Drawing } from "@app/state/drawing/drawing";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import type { OpenDrawing } from "./openDrawing";

/** The record of a drawing that comes to the front, before anything of it was read. */
export function createOpenDrawing(drawing: Drawing, backend: PdfDocument): OpenDrawing {
  // Each call makes its own maps, sets and arrays, so two open drawings don't share them.
  return {
    drawing,
    backend,
    mk: null,
    text: null,
    seenText: null,
    search: null,
    searchHits: [],
    forms: null,
    formsRead: Promise.resolve(),
    oc: Promise.resolve(null),
    offs: [],
    pageScales: new Map(),
    hiddenMarkups: new Set(),
    layerHidden: new Set(),
    annotationLayers: new Map(),
    rawOnPage: null,
    ownLooks: null,
    registered: new Map(),
    countNumbering: new Map(),
    importHold: false,
    pageMoveCarry: null,
    highlight: null,
    lastRun: null,
  };
}

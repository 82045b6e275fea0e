/*
 * Walks the pages in order and gathers the optional content membership of widget and link
 * annotations, keyed by the layer id of their reference. One read budget serves every lookup, and
 * the allowance for the whole file shrinks from page to page until the walk stops.
 */
import type { OptionalContentMembership } from "@quorvel/annotations/pdf/optional-content/membership";
import {
  layerIdOf,
  layerReadBudget,
  readOptionalContent,
} from "@quorvel/annotations/pdf/optional-content/readMembership";
import { pageAnnotations } from "@quorvel/annotations/pdf/reading/markupEntries";
import { PDFDict, type PDFDocument, PDFName, PDFRef } from "@quorvel/pdf/library/pdfLibrary";

const ANNOT_LAYER_LIMITS = { annotsPerPage: 10_000, annotsPerFile: 100_000 } as const;

const LAYERED = [PDFName.of("Widget"), PDFName.of("Link")];

/** The layers that form widgets and links are on, by their objects. */
export function widgetLayerMemberships(document: PDFDocument): Map<string, OptionalContentMembership> {
  const memberships = new Map<string, OptionalContentMembership>();
  const budget = layerReadBudget();
  let left: number = ANNOT_LAYER_LIMITS.annotsPerFile;
  for (const { node } of document.getPages()) {
    const annotations = pageAnnotations(node).slice(0, Math.min(left, ANNOT_LAYER_LIMITS.annotsPerPage));
    // Entries that are skipped below count too. With 95,000 taken before, a page of 8,000 gives
    // just its first 5,000.
    left -= annotations.length;
    for (const ref of annotations) {
      // An entry that isn't a reference has no id to be filed under.
      const annotation = ref instanceof PDFRef ? document.context.lookup(ref) : null;
      if (!(ref instanceof PDFRef) || !(annotation instanceof PDFDict)) continue;
      if (!LAYERED.some((subtype) => annotation.lookup(PDFName.of("Subtype")) === subtype)) continue;
      const membership = readOptionalContent(document, annotation, budget);
      if (membership) memberships.set(layerIdOf(ref), membership);
    }
    if (left <= 0) break;
  }
  return memberships;
}

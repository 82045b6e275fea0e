import { dictEntry, isString } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFArray, type PDFDocument, PDFName, type PDFObject, type PDFPageLeaf } from "@quorvel/pdf/library/pdfLibrary";
import { arrayEntry } from "../frame/dictionaryEntries";
import { layerGroups, unlistGroups } from "./groupLists";
import { reachedFrom, usedLayers } from "./list-and-import/carryLayers";
import { headingOf, LAYER_LIMITS } from "./list-and-import/layerFacts";

/**
 * Takes the layers off the drawing's lists that only these pages used, which are no longer among its pages. Layers that
 * nothing had used before stay: somebody may have made them for later.
 */
export function dropLayersOf(document: PDFDocument, pages: readonly PDFPageLeaf[]): void {
  const { catalog, context } = document;
  const properties = dictEntry(catalog, "OCProperties");
  if (!properties || layerGroups(properties).length === 0) return;
  const unused = new Set(usedLayers(document, pages));
  if (unused.size === 0) return;
  const key = PDFName.of("OCProperties");
  const roots = catalog.entries().flatMap(([name, value]) => (name === key ? [] : [value]));
  const parts = document.getPages().flatMap(({ node }) => node.values());
  for (const reached of reachedFrom(context, [...roots, ...parts])) unused.delete(reached);
  const defaults = dictEntry(properties, "D");
  const order = defaults && arrayEntry(defaults, "Order");
  if (order) dropFromOrder(document, order, unused);
  unlistGroups(document, properties, unused);
}

/**
 * Headings go with the last of their layers. A layer that has others below it stays, and is no longer among the unused.
 * Answers whether only the list's heading is left.
 */
function dropFromOrder({ context }: PDFDocument, order: PDFArray, unused: Set<PDFObject>): boolean {
  const seen = new Set<PDFArray>();
  const drop = (list: PDFArray, depth: number): boolean => {
    if (seen.has(list) || depth > LAYER_LIMITS.orderDepth) return false;
    seen.add(list);
    const size = list.size();
    for (let index = size - 1; index >= 0; index--) {
      const entry = list.get(index);
      const below = context.lookup(entry);
      if (below instanceof PDFArray) {
        if (drop(below, depth + 1)) list.remove(index);
      } else if (unused.has(entry)) {
        const next = index + 1 < list.size() ? list.get(index + 1) : undefined;
        const hasOwn = context.lookup(next) instanceof PDFArray && headingOf(context, next!) === null;
        if (hasOwn) unused.delete(entry);
        else list.remove(index);
      }
    }
    return list.size() < size && list.asArray().every((entry) => isString(context.lookup(entry)));
  };
  return drop(order, 0);
}

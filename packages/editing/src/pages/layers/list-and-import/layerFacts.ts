import { layerIdOf } from "@quorvel/annotations/pdf/optional-content/readMembership";
import {
  PDFArray,
  type PDFContext,
  PDFDict,
  type PDFDocument,
  PDFHexString,
  PDFName,
  type PDFObject,
  PDFRef,
  PDFString,
} from "@quorvel/pdf/library/pdfLibrary";

/** What the default configuration of a PDF says of its layers, by their ids. */
export interface LayerFacts {
  readonly locked: readonly string[];
  /** Of each group one layer shows at a time. */
  readonly rbGroups: readonly (readonly string[])[];
  readonly order: readonly OrderEntry[];
}

/** A layer, a list that belongs to the layer before it, or a group with a heading. */
export type OrderEntry =
  string | readonly OrderEntry[] | { readonly name: string; readonly order: readonly OrderEntry[] };

export const LAYER_LIMITS = {
  orderDepth: 1024,
  orderEntries: 100_000,
  listEntries: 4096,
  groups: 1024,
  nameLength: 120,
  /** Of a file to import: its bytes, pages and objects. */
  sourceBytes: 64 * 1024 * 1024,
  sourcePages: 5000,
  sourceObjects: 2_000_000,
} as const;

export function layerFactsOf({ catalog, context }: PDFDocument): LayerFacts {
  const properties = catalog.lookup(PDFName.of("OCProperties"));
  const configuration = properties instanceof PDFDict ? properties.lookup(PDFName.of("D")) : null;
  if (!(configuration instanceof PDFDict)) return { locked: [], rbGroups: [], order: [] };
  const listOf = (value: PDFObject | undefined): readonly PDFObject[] => {
    const list = context.lookup(value);
    return list instanceof PDFArray ? list.asArray() : [];
  };
  const idsIn = (value: PDFObject | undefined) =>
    listOf(value)
      .slice(0, LAYER_LIMITS.listEntries)
      .flatMap((entry) => (entry instanceof PDFRef ? [layerIdOf(entry)] : []));

  let left: number = LAYER_LIMITS.orderEntries;
  const walk = (entries: readonly PDFObject[], depth: number): OrderEntry[] => {
    const order: OrderEntry[] = [];
    if (depth > LAYER_LIMITS.orderDepth) return order;
    for (const entry of entries) {
      if (--left < 0) break;
      const value = context.lookup(entry);
      if (entry instanceof PDFRef && value instanceof PDFDict) {
        order.push(layerIdOf(entry));
      } else if (value instanceof PDFArray) {
        const name = headingOf(context, value);
        const inner = walk(value.asArray().slice(name === null ? 0 : 1), depth + 1);
        order.push(name === null ? inner : { name, order: inner });
      }
    }
    return order;
  };

  return {
    locked: idsIn(configuration.get(PDFName.of("Locked"))),
    rbGroups: listOf(configuration.get(PDFName.of("RBGroups")))
      .slice(0, LAYER_LIMITS.groups)
      .map(idsIn)
      .filter(({ length }) => length > 1),
    order: walk(listOf(configuration.get(PDFName.of("Order"))), 0),
  };
}

/** The heading of a group within the order of layers; null for any other entry. */
export function headingOf(context: PDFContext, entry: PDFObject): string | null {
  const list = context.lookup(entry);
  const first = list instanceof PDFArray && list.size() > 0 ? list.lookup(0) : undefined;
  const isText = first instanceof PDFString || first instanceof PDFHexString || first instanceof PDFName;
  return isText ? first.decodeText().slice(0, LAYER_LIMITS.nameLength) : null;
}

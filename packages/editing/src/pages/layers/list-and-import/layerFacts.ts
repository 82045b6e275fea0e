import { layerIdOf } from "@quorvel/annotations/pdf/optionalContent";
import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFHexString,
  PDFName,
  type PDFObject,
  PDFRef,
  PDFString,
} from "@quorvel/pdf/library/pdfLibrary";
import { loadPdf } from "../../frame/files";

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

export async function readLayerFacts(bytes: Uint8Array): Promise<LayerFacts> {
  return layerFactsOf(await loadPdf(bytes));
}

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
        const [first, ...rest] = value.asArray();
        const name = nameIn(context.lookup(first));
        order.push(name === null ? walk(value.asArray(), depth + 1) : { name, order: walk(rest, depth + 1) });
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

function nameIn(value: PDFObject | undefined): string | null {
  const isText = value instanceof PDFString || value instanceof PDFHexString || value instanceof PDFName;
  return isText ? value.decodeText().slice(0, LAYER_LIMITS.nameLength) : null;
}

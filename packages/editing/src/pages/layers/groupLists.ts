import { dictEntry, dictsEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import {
  PDFArray,
  type PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  PDFRef,
} from "@quorvel/pdf/library/pdfLibrary";
import { arrayEntry } from "../frame/dictionaryEntries";

const MAX_CONFIGURATIONS = 256;

/** The default configuration of a drawing's layers, then its other ones. */
export function layerConfigurations(properties: PDFDict): PDFDict[] {
  const defaults = dictEntry(properties, "D");
  return [...(defaults ? [defaults] : []), ...dictsEntry(properties, "Configs")];
}

/** Takes layers out of every list of the drawing's layers and of its configurations. */
export function unlistGroups({ context }: PDFDocument, properties: PDFDict, groups: ReadonlySet<PDFObject>): void {
  const pending = [properties.get(PDFName.of("OCGs"))];
  for (const configuration of layerConfigurations(properties).slice(0, MAX_CONFIGURATIONS)) {
    for (const key of ["ON", "OFF", "Order", "Locked", "RBGroups"]) pending.push(configuration.get(PDFName.of(key)));
    for (const state of dictsEntry(configuration, "AS")) pending.push(state.get(PDFName.of("OCGs")));
  }
  const seen = new Set<PDFArray>();
  while (pending.length > 0) {
    const list = context.lookup(pending.pop());
    if (!(list instanceof PDFArray) || seen.has(list)) continue;
    seen.add(list);
    for (let index = list.size() - 1; index >= 0; index--) {
      if (groups.has(list.get(index))) list.remove(index);
      else pending.push(list.get(index));
    }
  }
}

/** The layers of a drawing: what its list of them names by reference. */
export function layerGroups(properties: PDFDict): PDFRef[] {
  return (arrayEntry(properties, "OCGs")?.asArray() ?? []).filter((entry) => entry instanceof PDFRef);
}

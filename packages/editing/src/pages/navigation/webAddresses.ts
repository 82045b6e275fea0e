/** The web addresses of links. */

import { dictEntry, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { addressEntry, literalString } from "../frame/dictionaryEntries";

/**
 * Writes out the addresses that are relative to the one that the document names as their base: pages that go into another
 * document leave that base behind.
 */
export function completeWebAddresses({ catalog, context }: PDFDocument): void {
  const settings = dictEntry(catalog, "URI");
  const base = settings && addressEntry(settings, "Base");
  if (!base || !URL.canParse(base)) return;
  const pending: PDFObject[] = context.enumerateIndirectObjects().map(([, object]) => object);
  for (let object = pending.pop(); object; object = pending.pop()) {
    const dict = object instanceof PDFStream ? object.dict : object;
    if (dict instanceof PDFDict && nameEntry(dict, "S") === "URI") completeAddress(dict, base);
    // References lead to objects that have their own turn.
    for (const value of valuesOf(dict)) if (value instanceof PDFDict || value instanceof PDFArray) pending.push(value);
  }
}

function valuesOf(object: PDFObject): readonly PDFObject[] {
  if (object instanceof PDFArray) return object.asArray();
  return object instanceof PDFDict ? object.values() : [];
}

function completeAddress(action: PDFDict, base: string): void {
  const address = addressEntry(action, "URI");
  if (!address || URL.canParse(address) || !URL.canParse(address, base)) return;
  action.set(PDFName.of("URI"), literalString(new URL(address, base).href));
}

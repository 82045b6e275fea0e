/**
 * Values as content needs them: they may be references, missing, or of any kind. The readers give undefined for what isn't
 * there. Single entries of a dictionary are read with `dictionaryEntries`.
 */

import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  PDFNull,
  PDFNumber,
  type PDFObject,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";

/** A document, or any dictionary of it. */
export type ObjectSource = Pick<PDFDocument, "context">;

export function resolveObject({ context }: ObjectSource, value: PDFObject | undefined): PDFObject | undefined {
  return context.lookup(value);
}

export function lookupEntry(dict: PDFDict | undefined, key: string): PDFObject | undefined {
  return dict?.lookup(PDFName.of(key));
}

/** A dictionary, or that of a stream. */
export function resolveDict(document: PDFDocument, value: PDFObject | undefined): PDFDict | undefined {
  const object = resolveObject(document, value);
  if (object instanceof PDFStream) return object.dict;
  return object instanceof PDFDict ? object : undefined;
}

export function resolveArray(document: ObjectSource, value: PDFObject | undefined): PDFArray | undefined {
  const object = resolveObject(document, value);
  return object instanceof PDFArray ? object : undefined;
}

export function resolveNumber(document: PDFDocument, value: PDFObject | undefined): number | undefined {
  const object = resolveObject(document, value);
  return object instanceof PDFNumber ? object.asNumber() : undefined;
}

/** A name's text, one character a byte, as content has it. */
export function resolveName(document: PDFDocument, value: PDFObject | undefined): string | undefined {
  const object = resolveObject(document, value);
  return object instanceof PDFName ? object.decodeText() : undefined;
}

export function resolveStream(document: PDFDocument, value: PDFObject | undefined): PDFStream | undefined {
  const object = resolveObject(document, value);
  return object instanceof PDFStream ? object : undefined;
}

/** The numbers of an array, 0 for whatever else stands in it. */
export function resolvedNumbers(document: ObjectSource, value: PDFObject | undefined): number[] {
  return resolvedItems(document, value).map((item) => (item instanceof PDFNumber ? item.asNumber() : 0));
}

export function resolvedItems(document: ObjectSource, value: PDFObject | undefined): PDFObject[] {
  const items = resolveArray(document, value)?.asArray() ?? [];
  return items.map((item) => resolveObject(document, item) ?? PDFNull);
}

/** The key under which a name of the content stands in a dictionary. */
export function resourceKey(name: string): PDFName {
  return PDFName.of(name.replaceAll("#", "#23")); // the library would take "#41" for a letter
}

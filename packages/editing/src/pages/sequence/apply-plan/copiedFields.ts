import { dictEntry, dictsEntry, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { type PDFArray, PDFDict, type PDFDocument, PDFName, PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { severReferences } from "../../frame/collectGarbage";
import { arrayEntry } from "../../frame/dictionaryEntries";
import { isSignatureField } from "../../frame/signatures";

const MAX_DEPTH = 32;

/** Takes the fields out of a document's form whose places on the pages are all gone. */
export function pruneEmptyFields(document: PDFDocument): void {
  const form = dictEntry(document.catalog, "AcroForm");
  const fields = form && arrayEntry(form, "Fields");
  if (fields) severReferences(document, pruneFields(fields));
}

/** Gives the fields that went. */
function pruneFields(top: PDFArray): Set<PDFRef> {
  const gone = new Set<PDFRef>();
  const visited = new Set<PDFArray>();
  const prune = (fields: PDFArray, depth: number): void => {
    if (visited.has(fields) || depth > MAX_DEPTH) return;
    visited.add(fields);
    for (let index = fields.size() - 1; index >= 0; index--) {
      const [ref, field] = [fields.get(index), fields.lookup(index)];
      const kids = field instanceof PDFDict ? arrayEntry(field, "Kids") : null;
      if (kids) prune(kids, depth + 1);
      if (field instanceof PDFDict && !(kids?.size() === 0 && nameEntry(field, "Subtype") !== "Widget")) continue;
      fields.remove(index);
      if (ref instanceof PDFRef) gone.add(ref);
    }
  };
  prune(top, 0);
  return gone;
}

/** Leaves the form fields of copied pages only their places on these, and no signatures: none holds for another file. */
export function settleCopiedFields(pages: Iterable<PDFDict>): void {
  const lists = new Set<PDFArray>();
  for (const page of pages) {
    for (const annotation of dictsEntry(page, "Annots")) {
      if (nameEntry(annotation, "Subtype") !== "Widget") continue;
      const isSignature = isSignatureField(annotation);
      let field: PDFDict | null = annotation;
      for (let level = 0; field && level <= MAX_DEPTH; level++) {
        if (isSignature) field.delete(PDFName.of("V"));
        const kids = arrayEntry(field, "Kids");
        if (kids) lists.add(kids);
        field = dictEntry(field, "Parent");
      }
    }
  }
  for (const list of lists) pruneFields(list);
}

export function withFieldsBelow(fields: readonly PDFDict[]): Set<PDFDict> {
  const found = new Set(fields);
  // What is added to a set while it is gone through gets its turn as well.
  for (const field of found) for (const kid of dictsEntry(field, "Kids")) found.add(kid);
  return found;
}

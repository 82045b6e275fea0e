/** The files that belong to a document as a whole. */

import { dictEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFDict, type PDFDocument, PDFName, type PDFObject, PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { collectGarbage, severReferences } from "../../frame/collectGarbage";
import { loadPdf, savePdf } from "../../frame/loadAndSavePdf";
import { PagesError } from "../../frame/pagesError";
import { attachmentName } from "./attachmentNames";
import { EmbeddedFiles } from "./embeddedFiles";
import { embeddedStream, embedFile, type FileToAttach, fileBytes } from "./fileSpecifications";

/** Gives the key of each file, in their order: a name that is taken gets a number. */
export async function addAttachmentsToFile(
  bytes: Uint8Array,
  files: readonly FileToAttach[],
): Promise<{ readonly bytes: Uint8Array; readonly keys: readonly string[] }> {
  const document = await loadPdf(bytes);
  const embedded = new EmbeddedFiles(document);
  const keys = files.map((file) => {
    const key = embedded.freeKey(attachmentName(file.name));
    embedded.add(key, embedFile(document, key, file));
    return key;
  });
  embedded.write();
  return { bytes: await savePdf(document), keys };
}

export async function readAttachment(bytes: Uint8Array, key: string): Promise<Uint8Array> {
  const stream = embeddedStream(new EmbeddedFiles(await loadPdf(bytes)).get(key));
  if (!stream) throw new PagesError("not-found", "That attachment is not in the document any more.");
  return fileBytes(stream);
}

export async function removeAttachments(bytes: Uint8Array, keys: readonly string[]): Promise<Uint8Array> {
  const document = await loadPdf(bytes);
  const embedded = new EmbeddedFiles(document);
  const removed = embedded.remove(keys);
  embedded.write();
  // Other lists may name the same files, and would keep them in the document.
  severReferences(document, new Set(removed));
  collectGarbage(document);
  return savePdf(document);
}

/** Takes the stream of an attached file out of a document, with all that leads to it: its names, lists and paperclips. */
export function removeStoredFile(document: PDFDocument, stream: PDFRef): void {
  const { context } = document;
  const leadsToFile = (value: PDFObject | undefined) => {
    const specification = context.lookup(value);
    const files = specification instanceof PDFDict ? dictEntry(specification, "EF") : null;
    return files?.values().includes(stream) ?? false;
  };
  const embedded = new EmbeddedFiles(document);
  const keys = embedded.entries.filter(({ value }) => leadsToFile(value)).map(({ name }) => name);
  if (keys.length > 0) {
    embedded.remove(keys);
    embedded.write();
  }
  const dead = new Set([stream]);
  for (const [ref, object] of context.enumerateIndirectObjects()) {
    if (leadsToFile(object)) dead.add(ref);
    if (!(object instanceof PDFDict && leadsToFile(object.get(PDFName.of("FS"))))) continue;
    const popup = object.get(PDFName.of("Popup"));
    for (const part of [ref, popup]) if (part instanceof PDFRef) dead.add(part);
  }
  severReferences(document, dead);
}

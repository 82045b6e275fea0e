/*
 * Lists the files of a PDF from two places: the catalog's tree of embedded files and the paperclip
 * annotations of each page. Both kinds lead to a file specification, from which the name and
 * description are taken; size, type and date are read only for embedded files. Nothing in the
 * document is changed, and incomplete entries are still listed, with null or a fallback for what
 * they lack.
 */
import { dictEntry, entryOf, nameEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFDict, type PDFDocument, PDFNumber, PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { arrayEntry, textEntry } from "../../frame/dictionaryEntries";
import { loadPdf } from "../../frame/loadAndSavePdf";
import { fileSpecificationPath } from "../../navigation/destinations/remapLinks";
import { baseName } from "../../navigation/named-destinations/fileNames";
import { EmbeddedFiles } from "./embeddedFiles";
import { embeddedStream, pdfDateToIso } from "./fileSpecifications";

/** The files that a document carries. */
export interface AttachmentList {
  readonly embedded: readonly EmbeddedAttachment[];
  readonly onPages: readonly PageAttachment[];
}

export interface EmbeddedAttachment {
  /**
   * Identifies the file when it is read or removed. The name shown can differ, as it comes from
   * the specification's own path when there is one.
   */
  readonly key: string;
  readonly name: string;
  readonly description: string;
  /** In bytes. */
  readonly size: number | null;
  readonly mime: string | null;
  /** An ISO date. */
  readonly modified: string | null;
}

export interface PageAttachment {
  /** Counted from 0. */
  readonly page: number;
  readonly name: string;
  readonly description: string;
  /** The markup's object, "12 0 R"; empty for one that is no object of its own. */
  readonly ref: string;
  readonly rect: readonly [number, number, number, number] | null;
}

export async function listAttachments(bytes: Uint8Array): Promise<AttachmentList> {
  return listAttachmentsIn(await loadPdf(bytes));
}

export function listAttachmentsIn(document: PDFDocument): AttachmentList {
  const { context } = document;
  const embedded = new EmbeddedFiles(document).entries.map(({ name, value }) =>
    embeddedAttachment(name, context.lookup(value)),
  );
  // Annotations that are not paperclips give an empty list, which flatMap drops, so the order of
  // pages and of their annotations is kept.
  const onPages = document.getPages().flatMap(({ node }, page) =>
    (arrayEntry(node, "Annots")?.asArray() ?? []).flatMap((entry) => {
      const annotation = context.lookup(entry);
      const isPin = annotation instanceof PDFDict && nameEntry(annotation, "Subtype") === "FileAttachment";
      return isPin ? [pageAttachment(page, annotation, entry instanceof PDFRef ? String(entry) : "")] : [];
    }),
  );
  return { embedded, onPages };
}

/**
 * Each step passes null on: without a specification there is no stream, and without a stream no
 * parameters. Such an entry still shows its key as the name, with an empty description and null
 * for the rest.
 */
function embeddedAttachment(key: string, specification: unknown): EmbeddedAttachment {
  const file = specification instanceof PDFDict ? specification : null;
  const stream = file && embeddedStream(file);
  const parameters = stream && dictEntry(stream.dict, "Params");
  return {
    key,
    name: baseName((file && fileSpecificationPath(file)) ?? key),
    description: (file && textEntry(file, "Desc")) ?? "",
    size: parameters && numberEntry(parameters, "Size"),
    mime: stream && nameEntry(stream.dict, "Subtype"),
    modified: parameters && pdfDateToIso(textEntry(parameters, "ModDate") ?? ""),
  };
}

function pageAttachment(page: number, annotation: PDFDict, ref: string): PageAttachment {
  const specification = entryOf(annotation, "FS");
  const path = fileSpecificationPath(specification);
  const description = specification instanceof PDFDict ? textEntry(specification, "Desc") : null;
  return {
    page,
    name: path ? baseName(path) : "attachment",
    description: textEntry(annotation, "Contents") || (description ?? ""),
    ref,
    rect: rectOf(annotation),
  };
}

function rectOf(annotation: PDFDict): PageAttachment["rect"] {
  const list = arrayEntry(annotation, "Rect");
  if (!list) return null;
  // A missing or non-numeric side counts as 0: a list of [5 6] gives [5, 6, 0, 0].
  const at = (index: number) => {
    const value = index < list.size() ? list.lookup(index) : undefined;
    return value instanceof PDFNumber ? value.asNumber() : 0;
  };
  return [at(0), at(1), at(2), at(3)];
}

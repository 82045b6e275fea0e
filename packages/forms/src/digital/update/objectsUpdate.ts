import { type UpdatedObject, updateBytes, updateTarget } from "@quorvel/annotations/pdf/writing/fileUpdate";
import { joinBytes } from "@quorvel/core/bytes";
import { bytesAsBlob } from "@quorvel/pdf/files/byte-ranges/blobs";
import { type PDFDocument, PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { dictValue, isDictValue, type PdfDict, refValue } from "@quorvel/pdf/objects/syntax/pdfValue";

/** A trailer that claims more objects is damaged, and its claim no reason to leave numbers out. */
const MAX_SIZE = 8_388_608;

/** Keeps new objects of a document from taking numbers that the file has used. */
export function reserveNumbers(document: PDFDocument, bytes: Uint8Array): void {
  const size = PdfObjects.open(bytes).trailer?.entries.get("Size");
  if (typeof size !== "number" || !Number.isInteger(size) || size < 1 || size > MAX_SIZE) return;
  const { context } = document;
  context.largestObjectNumber = Math.max(context.largestObjectNumber, size - 1);
}

/**
 * What to append to a file for some objects of a document to be in it. The document was loaded from the file, or from an
 * edited copy of it. Its number of the next new object must not be in use in the file: see `reserveNumbers`.
 */
export async function objectsUpdate(
  bytes: Uint8Array,
  document: PDFDocument,
  references: readonly PDFRef[],
): Promise<Uint8Array> {
  const { context } = document;
  const { trailer } = PdfObjects.open(bytes);
  const end = await updateTarget(bytesAsBlob(bytes), { trailer });
  if (!end) throw new Error("This PDF's end section could not be read");
  const objects = references.map((reference): UpdatedObject => {
    const object = context.lookup(reference);
    if (!object) throw new Error("Internal: missing object");
    return { num: reference.objectNumber, gen: reference.generationNumber, object };
  });
  objects.sort((a, b) => a.num - b.num);
  const next = Math.max(end.size, context.largestObjectNumber + 1);
  return updateBytes({ ...end, trailer: withInfoOf(document, end.trailer) }, objects, next);
}

/** The file with that update. */
export async function appendObjects(
  bytes: Uint8Array,
  document: PDFDocument,
  references: readonly PDFRef[],
): Promise<Uint8Array> {
  return joinBytes([bytes, await objectsUpdate(bytes, document, references)]);
}

/** A document may have got its first description since the file was written. */
function withInfoOf({ context }: PDFDocument, trailer: PdfDict): PdfDict {
  const { Info } = context.trailerInfo;
  if (!(Info instanceof PDFRef) || !isDictValue(trailer)) return trailer;
  return dictValue(new Map([...trailer.entries, ["Info", refValue(Info.objectNumber, Info.generationNumber)]]));
}

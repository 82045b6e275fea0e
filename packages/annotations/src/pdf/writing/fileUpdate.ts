import { readByteRange } from "@quorvel/pdf/files/byte-ranges/blobs";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { endUpdate, type FileEnd } from "@quorvel/pdf/files/continuedFile";
import { objectBytes } from "@quorvel/pdf/library/objectBytes";
import type { PDFObject } from "@quorvel/pdf/library/pdfLibrary";
import { isRefValue, MAX_OBJECT_NUMBER, type PdfDict } from "@quorvel/pdf/objects/syntax/pdfValue";
import { tailStartxref } from "@quorvel/pdf/objects/syntax/startxref";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { ByteSink } from "@quorvel/pdf/security/document-security/byteSink";
import type { WrittenObject } from "@quorvel/pdf/security/document-security/crossReferenceSection";
import { pause } from "../pauses";

/** Where "startxref" must stand, from the end. */
const TAIL_BYTES = 2048;
/** An object behind the last "startxref": a save was broken off there, and what follows would be taken for its rest. */
const CUT_OFF = /\d\s+obj\b(?!.*startxref)/s;
const SECTION_START = /^\s*(?:(xref)|\d+\s+\d+\s+obj)\b/;

/** Null for a file that doesn't say rightly how it can be continued. */
export async function updateTarget(
  file: BlobLike,
  { trailer }: { readonly trailer: PdfDict | null },
): Promise<FileEnd | null> {
  const root = trailer?.entries.get("Root");
  const size = trailer?.entries.get("Size");
  const tail = await readByteRange(file, file.size - TAIL_BYTES, file.size);
  const lastSection = tailStartxref(tail, TAIL_BYTES);
  if (!trailer || !isRefValue(root) || !lastSection || CUT_OFF.test(latin1Text(tail))) return null;
  if (typeof size !== "number" || !Number.isSafeInteger(size) || size > MAX_OBJECT_NUMBER) return null;
  const start = SECTION_START.exec(latin1Text(await readByteRange(file, lastSection, lastSection + 32)));
  return start && { fileSize: file.size, root, size, trailer, lastSection, usesStreams: start[1] === undefined };
}

export interface UpdatedObject {
  readonly num: number;
  readonly gen: number;
  readonly object: PDFObject;
}

/** What to append to a file for the objects to be in it. `next` is the first number that is free after them. */
export async function updateBytes(
  target: FileEnd,
  objects: readonly UpdatedObject[],
  next: number,
): Promise<Uint8Array> {
  const sink = new ByteSink();
  sink.text("\n");
  const written: WrittenObject[] = [];
  for (const { num, gen, object } of objects) {
    await pause();
    written.push({ num, gen, offset: target.fileSize + sink.length });
    sink.text(`${num} ${gen} obj\n`);
    sink.bytes(objectBytes(object));
    sink.text("\nendobj\n");
  }
  endUpdate(sink, written, target, next);
  return sink.done();
}

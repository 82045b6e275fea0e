import { type BlobLike, readByteRange, tailStartxref } from "@quorvel/pdf/files/byteRangeSources";
import type { PDFObject } from "@quorvel/pdf/library/pdfLibrary";
import { isRefValue, latin1Text, MAX_OBJECT_NUMBER, type PdfDict, type PdfRef } from "@quorvel/pdf/objects/syntax";
import { ByteSink, type TrailerEntry, writeUpdateEnd } from "@quorvel/pdf/security/document-security";
import { bytesOf } from "./objectGraph";
import { pause } from "./pauses";

/** Where "startxref" must stand, from the end. */
const TAIL_BYTES = 2048;
/** An object behind the last "startxref": a save was broken off there, and what follows would be taken for its rest. */
const CUT_OFF = /\d\s+obj\b(?!.*startxref)/s;
const SECTION_START = /^\s*(?:(xref)|\d+\s+\d+\s+obj)\b/;

/** The file that an update is appended to. */
export interface UpdateTarget {
  readonly fileSize: number;
  readonly root: PdfRef;
  /** One more than the highest object number that the file says it has used. */
  readonly size: number;
  /** The newest one. */
  readonly trailer: PdfDict;
  /** Where the newest cross-reference section stands. The next one is of the same kind. */
  readonly lastSection: number;
  readonly usesStreams: boolean;
}

/** Null for a file that doesn't say rightly how it can be continued. */
export async function updateTarget(
  file: BlobLike,
  { trailer }: { readonly trailer: PdfDict | null },
): Promise<UpdateTarget | null> {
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
  target: UpdateTarget,
  objects: readonly UpdatedObject[],
  next: number,
): Promise<Uint8Array> {
  const { fileSize, root, trailer, lastSection, usesStreams } = target;
  const sink = new ByteSink();
  sink.text("\n");
  const written: { num: number; gen: number; offset: number }[] = [];
  for (const { num, gen, object } of objects) {
    await pause();
    written.push({ num, gen, offset: fileSize + sink.length });
    sink.text(`${num} ${gen} obj\n`);
    sink.bytes(bytesOf(object));
    sink.text("\nendobj\n");
  }
  const carried = ["Info", "ID"].flatMap((key): TrailerEntry[] => {
    const value = trailer.entries.get(key);
    return value === undefined ? [] : [[key, value]];
  });
  const entries: TrailerEntry[] = [["Size", next], ["Root", root], ["Prev", lastSection], ...carried];
  writeUpdateEnd(sink, written, entries, usesStreams ? { num: next, width: 8 } : null, fileSize);
  return sink.done();
}

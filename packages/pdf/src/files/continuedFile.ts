import type { PdfDict, PdfRef } from "../objects/syntax/pdfValue";
import type { ByteSink } from "../security/document-security/byteSink";
import {
  type TrailerEntry,
  type WrittenObject,
  writeUpdateEnd,
} from "../security/document-security/crossReferenceSection";

/** How a file ends, and so how it can be continued. */
export interface FileEnd {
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

/** Ends an update of the file that holds the objects written. `next` is the first number that is free after them. */
export function endUpdate(sink: ByteSink, written: readonly WrittenObject[], end: FileEnd, next: number): void {
  const carried = [...end.trailer.entries].filter(([key]) => key === "Info" || key === "ID");
  const entries: TrailerEntry[] = [["Size", next], ["Root", end.root], ["Prev", end.lastSection], ...carried];
  writeUpdateEnd(sink, written, entries, end.usesStreams ? { num: next, width: 8 } : null, end.fileSize);
}

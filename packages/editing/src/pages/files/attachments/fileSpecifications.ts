/** Files inside a PDF: the streams that hold them and the dictionaries that name them. */

import { dictEntry, entryOf } from "@quorvel/annotations/pdf/page-measures/readEntries";
import {
  PDFDict,
  type PDFDocument,
  type PDFObject,
  type PDFRef,
  PDFStream,
  textString,
} from "@quorvel/pdf/library/pdfLibrary";
import { decodedStreamBytes, filtersOf } from "../../content/streams/storedStreams";
import { literalString, nameObject } from "../../frame/dictionaryEntries";
import { PagesError } from "../../frame/pagesError";
import { pdfDateText } from "../../standards/document-properties/metadataText";

export interface FileToAttach {
  readonly name: string;
  readonly data: Uint8Array;
  readonly mime?: string;
  /** Now, unless it is given. */
  readonly modified?: Date;
  readonly description?: string;
}

const MAX_FILE_BYTES = 1024 ** 3;

/** These belong to the picture files themselves, so what is stored is the file. */
const FILE_FORMATS = ["DCTDecode", "JPXDecode"];

const PDF_DATE = /^(?:D:)?(\d{4})(\d\d)?(\d\d)?(\d\d)?(\d\d)?(\d\d)?/;

/** A date of a PDF as an ISO text, taken for a time in UTC. */
export function pdfDateToIso(text: string): string | null {
  const match = PDF_DATE.exec(text);
  if (!match) return null;
  const [, year, month = "01", day = "01", hour = "00", minute = "00", second = "00"] = match;
  const iso = `${year}-${month}-${day}T${hour}:${minute}:${second}Z`;
  return Number.isNaN(Date.parse(iso)) ? null : iso;
}

/** Embeds a file under the name that readers are to give it. */
export function embedFile({ context }: PDFDocument, name: string, file: FileToAttach): PDFRef {
  const { data, mime, modified = new Date(), description } = file;
  const date = literalString(pdfDateText(modified));
  const stream = context.register(
    context.flateStream(data, {
      Type: "EmbeddedFile",
      Subtype: mime ? nameObject(mime) : undefined,
      Params: { Size: data.length, ModDate: date, CreationDate: date },
    }),
  );
  return context.register(
    context.obj({
      Type: "Filespec",
      F: textString(name),
      UF: textString(name),
      EF: { F: stream, UF: stream },
      Desc: description ? textString(description) : undefined,
    }),
  );
}

/** The stream that a file specification leads to; null when its file isn't in the document. */
export function embeddedStream(specification: PDFObject | undefined): PDFStream | null {
  const files = specification instanceof PDFDict ? dictEntry(specification, "EF") : null;
  const stream = files && (entryOf(files, "UF") ?? entryOf(files, "F"));
  return stream instanceof PDFStream ? stream : null;
}

export function fileBytes(stream: PDFStream): Uint8Array {
  const bytes = decodedStreamBytes(stream, MAX_FILE_BYTES);
  if (bytes) return bytes.slice();
  const filters = filtersOf(stream.dict);
  if (filters.length === 1 && FILE_FORMATS.includes(filters[0])) return stream.getContents().slice();
  throw new PagesError("unreadable", "That attachment is damaged or too large to be taken out.");
}

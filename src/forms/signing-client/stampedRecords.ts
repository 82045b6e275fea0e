import { clamp } from "@quorvel/core/geometry/numbers";
import {
  loadPdfAsIs,
  PDFArray,
  PDFDict,
  PDFHexString,
  PDFName,
  PDFNumber,
  type PDFObject,
  PDFString,
} from "@quorvel/pdf/library/pdfLibrary";
import { indexOf } from "@quorvel/pdf/objects/syntax/byteSearch";

/** What a file says of a signature that was made through a request. A signature over the whole file has to vouch for it. */
export interface StampedRecord {
  readonly field: string;
  /** Counted from 0. */
  readonly page: number | null;
  readonly name: string;
  /** ISO 8601. */
  readonly at: string | null;
}

const KEY = "/QuorvelStamped";
const MAX_RECORDS = 10;
const MAX_TEXT = 200;

/** A file without the key isn't opened at all. */
export async function readStampedRecords(bytes: Uint8Array): Promise<readonly StampedRecord[]> {
  if (indexOf(bytes, KEY) < 0) return [];
  const document = await loadPdfAsIs(bytes);
  const list = document.catalog.lookup(PDFName.of(KEY.slice(1)));
  if (!(list instanceof PDFArray)) return [];
  const pageCount = document.getPageCount();
  return Array.from({ length: clamp(list.size(), 0, MAX_RECORDS) }, (_, index) => list.lookup(index)).flatMap(
    (entry) => {
      const record = entry instanceof PDFDict && readRecord(entry, pageCount);
      return record ? [record] : [];
    },
  );
}

function readRecord(entry: PDFDict, pageCount: number): StampedRecord | null {
  const value = (key: string) => entry.lookup(PDFName.of(key));
  const [field, name] = [textOf(value("T")), textOf(value("Name"))];
  if (!field || !name) return null;
  const number = value("P");
  const page = number instanceof PDFNumber ? number.asNumber() : -1;
  const isPage = Number.isInteger(page) && page >= 0 && page < pageCount;
  return { field, page: isPage ? page : null, name, at: timeOf(textOf(value("M"))) };
}

function textOf(value: PDFObject | undefined): string {
  if (!(value instanceof PDFString || value instanceof PDFHexString)) return "";
  return value
    .decodeText()
    .replace(/\p{Cc}/gu, " ")
    .slice(0, MAX_TEXT);
}

/** The records are written in UTC, whatever offset stands behind them. */
function timeOf(date: string): string | null {
  const parts = /^D:(\d{4})(\d{2})(\d{2})(\d{2})(\d{2})(\d{2})/.exec(date)?.slice(1).map(Number);
  if (!parts) return null;
  const [year, month, day, hour, minute, second] = parts;
  return new Date(Date.UTC(year, month - 1, day, hour, minute, second)).toISOString();
}

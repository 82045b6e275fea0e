import type { PdfDict, PdfValue } from "../../objects/syntax/pdfValue";
import { ByteSink } from "./byteSink";
import {
  highestWritten,
  type TrailerEntry,
  type WrittenObject,
  writeFirstTable,
  writePadding,
  writeUpdateEnd,
} from "./crossReferenceSection";
import { pdfValueText } from "./pdfValueText";

/** An object on its way into a file. */
export interface CopyItem {
  readonly num: number;
  readonly gen: number;
  readonly value: PdfValue;
  /** A stream's stored bytes, still encoded by its filters. */
  readonly data?: Uint8Array;
  /** A stream's Type. */
  readonly type?: string;
}

/** A complete file of the items in the order given. */
export function rewriteWhole(
  version: string,
  items: readonly CopyItem[],
  trailer: readonly TrailerEntry[],
  padded: boolean,
): Uint8Array {
  const sink = new ByteSink();
  sink.text(`%PDF-${version}\n%\xe2\xe3\xcf\xd3\n`);
  const written = items.map((item) => writeItem(sink, item));
  if (padded) writePadding(sink, highestWritten(written));
  writeFirstTable(sink, written, trailer);
  return sink.done();
}

/**
 * The original, untouched, and one update behind it. Its cross-reference data is a stream of the number given, or a table
 * when there is none.
 */
export function appendUpdateSection(
  original: Uint8Array,
  items: readonly CopyItem[],
  trailer: readonly TrailerEntry[],
  streamNumber: number | null,
): Uint8Array {
  const sink = new ByteSink();
  sink.bytes(original);
  if (original.at(-1) !== 0x0a && original.at(-1) !== 0x0d) sink.text("\n");
  const written = items.map((item) => writeItem(sink, item));
  writeUpdateEnd(sink, written, trailer, streamNumber === null ? null : { num: streamNumber, width: 4 });
  return sink.done();
}

function writeItem(sink: ByteSink, { num, gen, value, data }: CopyItem): WrittenObject {
  const offset = sink.length;
  sink.text(`${num} ${gen} obj\n`);
  if (data) {
    const dict = value as PdfDict;
    sink.text(pdfValueText({ ...dict, entries: new Map(dict.entries).set("Length", data.length) }));
    sink.text("\nstream\n");
    sink.bytes(data);
    sink.text("\nendstream\nendobj\n");
  } else {
    sink.text(`${pdfValueText(value)}\nendobj\n`);
  }
  return { num, gen, offset };
}

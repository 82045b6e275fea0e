import { parseIndirectObject } from "../../objects/reader/indirectObject";
import { Lexer } from "../../objects/syntax/lexer";
import { Parser } from "../../objects/syntax/parser";
import type { PdfValue } from "../../objects/syntax/pdfValue";
import { ByteSink } from "../../security/document-security/byteSink";

/** An object as it was cut from a file. */
export interface ObjectSpan {
  readonly gen: number;
  readonly bytes: Uint8Array;
  /** True for the whole text of an object, from its header to "endobj"; false for a value alone. */
  readonly wrapped: boolean;
}

/** A small file of the objects given, by number. `trailer` is the text between the trailer's brackets. */
export function writeMinimalPdf(objects: ReadonlyMap<number, ObjectSpan>, trailer: string): Uint8Array {
  const sink = new ByteSink();
  let table = "xref\n0 1\n0000000000 65535 f \n";
  sink.text("%PDF-1.7\n");
  for (const [num, { gen, bytes, wrapped }] of [...objects].sort(([a], [b]) => a - b)) {
    table += `${num} 1\n${String(sink.length).padStart(10, "0")} ${String(gen).padStart(5, "0")} n \n`;
    if (!wrapped) sink.text(`${num} ${gen} obj\n`);
    sink.bytes(bytes);
    sink.text(wrapped ? "\n" : "\nendobj\n\n");
  }
  sink.text(`${table}trailer\n<< ${trailer} >>\nstartxref\n${sink.length}\n%%EOF\n`);
  return sink.done();
}

/** An object's value, its strings and its stream as stored; undefined when the span holds no object. */
export function spanValue({ bytes, wrapped }: ObjectSpan): PdfValue | undefined {
  if (!wrapped) return parseLoneValue(bytes);
  const work = { left: Number.POSITIVE_INFINITY, lossy: false };
  const statedLength = (length: PdfValue | undefined) => (typeof length === "number" ? length : undefined);
  return parseIndirectObject(bytes, 0, work, statedLength)?.value;
}

/** The value that stands in the bytes, or undefined when none does. */
export function parseLoneValue(bytes: Uint8Array): PdfValue | undefined {
  return new Parser(new Lexer(bytes, 0)).value();
}

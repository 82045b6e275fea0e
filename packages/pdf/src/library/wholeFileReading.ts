/**
 * The library reads a file from end to end, object by object, without its cross-reference data. That goes wrong where an
 * object's text tells too little: here it is told the rest.
 */
import {
  type PDFContext,
  type PDFDict,
  PDFName,
  PDFNumber,
  type PDFObject,
  PDFParser,
  PDFRawStream,
  PDFRef,
} from "@cantoo/pdf-lib";
import { streamData } from "../objects/reader/indirectObject";
import { PdfObjects } from "../objects/reader/pdfObjects";
import { holdsAt } from "../objects/syntax/byteSearch";
import { isDigit, isWhitespace } from "../objects/syntax/pdfCharacters";
import type { WorkBudget } from "../objects/syntax/pdfValue";
import { latin1Text } from "../objects/syntax/text";

/** What the library's parser keeps to itself. */
interface Parser {
  readonly bytes: { readonly bytes: Uint8Array; offset(): number; moveTo(offset: number): void };
  parseDict(object?: PDFRef): PDFDict;
  skipWhitespaceAndComments(): void;
}

const OBJECT_START = /^\s*\d+\s+(\d+)\s+obj/;
const HEADER_BYTES = 32;
const [ZERO, FREE, IN_USE] = [0x30, 0x66, 0x6e];
/** Of an entry in a cross-reference table. */
const ROW_BYTES = 20;

/** How many times its length the searches for lost ends of streams may cover of a file. */
const MAX_SEARCHED = 8;

interface Source {
  readonly reader: PdfObjects;
  readonly work: WorkBudget;
}

const sources = new WeakMap<Uint8Array, Source>();

/** The bytes for the library to read, with the reader that knows their cross-reference data. */
export function withReader(bytes: Uint8Array, reader: PdfObjects): Uint8Array {
  const view = bytes.subarray();
  keepSource(view, reader);
  return view;
}

export function readerOf(bytes: Uint8Array): PdfObjects {
  return (sources.get(bytes) ?? keepSource(bytes, PdfObjects.open(bytes))).reader;
}

export function startsSomeObject(bytes: Uint8Array, place: number): boolean {
  return OBJECT_START.test(headerText(bytes, place));
}

function headerText(bytes: Uint8Array, place: number): string {
  return latin1Text(bytes.subarray(place, place + HEADER_BYTES));
}

function keepSource(bytes: Uint8Array, reader: PdfObjects): Source {
  const source = { reader, work: { left: MAX_SEARCHED * bytes.length, lossy: false } };
  sources.set(bytes, source);
  return source;
}

/**
 * Where a stream's Length is an object of its own, the library goes by the words "stream" and "endstream" in its data: a
 * page that said "downstream" swallowed the objects behind it.
 */
function readStreamsByLength(): void {
  Object.assign(PDFParser.prototype, {
    parseDictOrStream(this: Parser, object?: PDFRef): PDFDict | PDFRawStream {
      const dict = this.parseDict(object);
      this.skipWhitespaceAndComments();
      const { bytes } = this.bytes;
      const keyword = this.bytes.offset();
      if (!holdsAt(bytes, "stream", keyword)) return dict;
      const { reader, work } = sources.get(bytes) ?? keepSource(bytes, PdfObjects.open(bytes));
      const length = lengthOf(reader, dict);
      const { start, end: found } = streamData(bytes, keyword + "stream".length, length, work);
      const end = found - start === length ? found : endWithin(reader, bytes, start, found);
      if (end === bytes.length) throw new Error("a stream without an end");
      this.bytes.moveTo(end);
      this.skipWhitespaceAndComments();
      if (holdsAt(bytes, "endstream", this.bytes.offset())) this.bytes.moveTo(this.bytes.offset() + "endstream".length);
      return PDFRawStream.of(dict, bytes.subarray(start, end)); // a copy would double a large drawing
    },
  });
}

/** A stream that has lost its own end would take the objects behind it for its data, up to the end of the next stream. */
function endWithin(reader: PdfObjects, bytes: Uint8Array, start: number, end: number): number {
  const next = reader.startBehind(start);
  return next < end && startsSomeObject(bytes, next) ? next : end;
}

function lengthOf(reader: PdfObjects, dict: PDFDict): number | undefined {
  const length = dict.get(PDFName.of("Length"));
  if (length instanceof PDFNumber) return length.asNumber();
  if (!(length instanceof PDFRef)) return undefined;
  return reader.number({ kind: "ref", num: length.objectNumber, gen: length.generationNumber });
}

/** An object that would take the place of another of the same number. */
interface StrayObject {
  readonly ref: PDFRef;
  readonly other: PDFObject | undefined;
}

/**
 * Where one bad byte changed its number, an object looks like another. Null for one that the file's cross-reference data
 * leads to, or that it doesn't know.
 */
export function strayObjectAt(context: PDFContext, bytes: Uint8Array, start: number): StrayObject | null {
  let num = 0;
  for (let at = start; isDigit(bytes[at]); at++) num = 10 * num + bytes[at] - ZERO;
  if (isLedTo(readerOf(bytes), bytes, num, start)) return null;
  const gen = OBJECT_START.exec(headerText(bytes, start))?.[1];
  if (gen === undefined) return null;
  const ref = PDFRef.of(num, Number(gen));
  return { ref, other: context.lookup(ref) };
}

function isLedTo(reader: PdfObjects, bytes: Uint8Array, num: number, start: number): boolean {
  const place = reader.placeOf(num);
  if (!place) return !reader.isPacked(num);
  const { offset } = place;
  return offset === start || (offset < start && bytes.subarray(offset, start).every(isWhitespace));
}

/** To be called once the stray one was read. */
export function putBack(context: PDFContext, { ref, other }: StrayObject): void {
  if (other) context.assign(ref, other);
  else context.delete(ref);
}

/** It reads the cross-reference tables as well, at a tenth of the time that a file takes, and never uses them. */
function passOverTables(): void {
  Object.assign(PDFParser.prototype, {
    maybeParseCrossRefSection(this: Parser): void {
      this.skipWhitespaceAndComments();
      const { bytes } = this.bytes;
      let at = this.bytes.offset();
      if (!holdsAt(bytes, "xref", at)) return;
      at += "xref".length;
      while (isWhitespace(bytes[at]) || isDigit(bytes[at]) || bytes[at] === FREE || bytes[at] === IN_USE) {
        at += isTableRow(bytes, at) ? ROW_BYTES : 1;
      }
      this.bytes.moveTo(at);
    },
  });
}

/** Whether a row as nearly all programs write it begins here: "0000000017 00000 n" with its line end. */
function isTableRow(bytes: Uint8Array, at: number): boolean {
  const kind = bytes[at + 17];
  return (
    (kind === IN_USE || kind === FREE) &&
    isDigit(bytes[at]) &&
    isDigit(bytes[at + 9]) &&
    isWhitespace(bytes[at + 10]) &&
    isDigit(bytes[at + 15]) &&
    isWhitespace(bytes[at + 16]) &&
    isWhitespace(bytes[at + 18]) &&
    isWhitespace(bytes[at + 19])
  );
}

readStreamsByLength();
passOverTables();

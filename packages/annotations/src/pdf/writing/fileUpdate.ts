import { tailStartxref } from "@quorvel/pdf/files/byteRangeSources";
import {
  PDFArray,
  PDFBool,
  type PDFContext,
  PDFDict,
  PDFHexString,
  PDFName,
  PDFNumber,
  type PDFObject,
  PDFRef,
  PDFStream,
  PDFString,
} from "@quorvel/pdf/library/pdfLibrary";
import { PdfObjects } from "@quorvel/pdf/objects/reader";
import { latin1Text, MAX_OBJECT_NUMBER, type PdfRef, type PdfValue } from "@quorvel/pdf/objects/syntax";
import { appendUpdateSection, type CopyItem, type TrailerEntry } from "@quorvel/pdf/security/document-security";

/** Where "startxref" must stand, from the end. */
const TAIL_BYTES = 2048;
const SECTION_START = /^\s*(?:(xref)|\d+\s+\d+\s+obj)\b/;

/** A file's newest cross-reference section, of which the next one has to be of the same kind. */
export interface LastSection {
  readonly offset: number;
  readonly isStream: boolean;
  /** One more than the highest object number that the file has used. */
  readonly size: number;
}

/** Null where the file doesn't say rightly where it stands, so that nothing can be appended. */
export function lastSectionOf(bytes: Uint8Array): LastSection | null {
  const offset = tailStartxref(bytes.subarray(-TAIL_BYTES), TAIL_BYTES);
  const start = offset === null ? null : SECTION_START.exec(latin1Text(bytes.subarray(offset, offset + 32)));
  const size = PdfObjects.open(bytes).trailer?.entries.get("Size");
  if (offset === null || !start || typeof size !== "number" || size > MAX_OBJECT_NUMBER) return null;
  return { offset, isStream: start[1] === undefined, size };
}

/** What to append to the file for the objects to take the place of those that it has. */
export function updateBytes(
  bytes: Uint8Array,
  { offset, isStream, size: formerSize }: LastSection,
  context: PDFContext,
  objects: readonly (readonly [PDFRef, PDFObject])[],
): Uint8Array {
  const { Root, Info, ID } = context.trailerInfo;
  const size = Math.max(context.largestObjectNumber + 1, formerSize);
  const trailer: TrailerEntry[] = [
    ...Object.entries({ Root, Info, ID }).flatMap(([key, value]) => (value ? [[key, pdfValueOf(value)] as const] : [])),
    ["Prev", offset],
    ["Size", size],
  ];
  return appendUpdateSection(bytes, objects.map(itemOf), trailer, isStream ? size : null).slice(bytes.length);
}

function itemOf([ref, object]: readonly [PDFRef, PDFObject]): CopyItem {
  const { num, gen } = refValue(ref);
  if (object instanceof PDFStream) return { num, gen, value: pdfValueOf(object.dict), data: object.getContents() };
  return { num, gen, value: pdfValueOf(object) };
}

function refValue({ objectNumber, generationNumber }: PDFRef): PdfRef {
  return { kind: "ref", num: objectNumber, gen: generationNumber };
}

function pdfValueOf(object: PDFObject): PdfValue {
  if (object instanceof PDFRef) return refValue(object);
  if (object instanceof PDFNumber) return object.asNumber();
  if (object instanceof PDFBool) return object.asBoolean();
  if (object instanceof PDFName) return { kind: "name", name: latin1Text(object.asBytes()) };
  if (object instanceof PDFString || object instanceof PDFHexString) return { kind: "string", bytes: object.asBytes() };
  if (object instanceof PDFArray) return object.asArray().map(pdfValueOf);
  if (!(object instanceof PDFDict)) return null;
  return {
    kind: "dict",
    entries: new Map(object.entries().map(([key, value]) => [latin1Text(key.asBytes()), pdfValueOf(value)])),
  };
}

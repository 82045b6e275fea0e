// Entries of a dictionary that may hold anything: each reader gives null for a missing entry or one of another kind.
import {
  PDFArray,
  PDFDict,
  PDFHexString,
  PDFName,
  PDFNumber,
  type PDFObject,
  PDFString,
} from "@quorvel/pdf/library/pdfLibrary";
import { decodeTextString, utf8OrLatin1 } from "@quorvel/pdf/objects/syntax/text";

/** Room for 16384 characters, each written as two escaped bytes. */
const MAX_STRING_BYTES = 8 * 16_384 + 16;

export function entryOf(dict: PDFDict, key: string): PDFObject | undefined {
  return dict.lookup(PDFName.of(key));
}

export function dictEntry(dict: PDFDict, key: string): PDFDict | null {
  const value = entryOf(dict, key);
  return value instanceof PDFDict ? value : null;
}

export function numberEntry(dict: PDFDict, key: string): number | null {
  return finiteNumber(entryOf(dict, key));
}

export function nameEntry(dict: PDFDict, key: string): string | null {
  const value = entryOf(dict, key);
  return value instanceof PDFName ? nameText(value) : null;
}

/** The library has one object for each name. */
const nameTexts = new WeakMap<PDFName, string>();

function nameText(name: PDFName): string {
  const text = nameTexts.get(name) ?? utf8OrLatin1(name.asBytes());
  nameTexts.set(name, text);
  return text;
}

/** A string too large for any text that is read here is not even decoded. */
export function shortTextEntry(dict: PDFDict, key: string): string | null {
  const value = entryOf(dict, key);
  return isString(value) && value.sizeInBytes() <= MAX_STRING_BYTES ? stringText(value) : null;
}

export function stringText(value: PDFObject | undefined): string | null {
  if (!isString(value)) return null;
  // Without escapes a string is its text, and most markups are read from such a string.
  if (value instanceof PDFString && /^[ -[\]-~]*$/.test(value.asString())) return value.asString();
  return decodeTextString(value.asBytes());
}

export function isString(value: PDFObject | undefined): value is PDFString | PDFHexString {
  return value instanceof PDFString || value instanceof PDFHexString;
}

/** A list of numbers and nothing else, up to a length. */
export function numbersEntry(dict: PDFDict, key: string, maxLength: number): number[] | null {
  const list = entryOf(dict, key);
  if (!(list instanceof PDFArray) || list.size() > maxLength) return null;
  const numbers = Array.from({ length: list.size() }, (_, index) => finiteNumber(list.lookup(index)));
  return numbers.every((number) => number !== null) ? numbers : null;
}

/** The dictionaries of a list, one at a time; whatever else stands in it is passed over. */
export function* dictsEntry(dict: PDFDict, key: string): Generator<PDFDict> {
  const list = entryOf(dict, key);
  if (!(list instanceof PDFArray)) return;
  for (let index = 0; index < list.size(); index++) {
    const item = list.lookup(index);
    if (item instanceof PDFDict) yield item;
  }
}

/** The dictionary itself when it has no such entry, else a copy. */
export function withoutEntry(dict: PDFDict, key: string): PDFDict {
  const name = PDFName.of(key);
  if (!dict.has(name)) return dict;
  const others = dict.clone();
  others.delete(name);
  return others;
}

export function finiteNumber(value: PDFObject | undefined): number | null {
  return value instanceof PDFNumber && Number.isFinite(value.asNumber()) ? value.asNumber() : null;
}

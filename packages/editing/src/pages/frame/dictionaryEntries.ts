/**
 * Entries of dictionaries that may hold anything. Each reader follows a reference and gives null for a missing value or
 * one of another kind. A list's elements are read with `list.lookup(index)` and the readers of values.
 */

import { entryOf, stringText } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { hexText } from "@quorvel/core/hexText";
import { PDFArray, PDFDict, PDFHexString, PDFName, type PDFObject, PDFString } from "@quorvel/pdf/library/pdfLibrary";
import { utf8OrLatin1 } from "@quorvel/pdf/objects/syntax/text";

/** More levels than any sound tree of fields or pages has. */
const MAX_ANCESTORS = 32;

export function arrayEntry(dict: PDFDict, key: string): PDFArray | null {
  const value = entryOf(dict, key);
  return value instanceof PDFArray ? value : null;
}

/** A text string, or a name where a program wrote one in its place. */
export function textEntry(dict: PDFDict, key: string): string | null {
  return nameOrText(entryOf(dict, key));
}

/** A web address. Programs write these as UTF-8, which text strings are not. */
export function addressEntry(dict: PDFDict, key: string): string | null {
  const value = entryOf(dict, key);
  return value instanceof PDFString || value instanceof PDFHexString ? utf8OrLatin1(value.asBytes()) : null;
}

export function nameOrText(value: PDFObject | undefined): string | null {
  return value instanceof PDFName ? utf8OrLatin1(value.asBytes()) : stringText(value);
}

/** An entry of the dictionary or of the nearest ancestor that has it. */
export function inheritedEntry(dict: PDFDict, key: string): PDFObject | undefined {
  return holderOf(dict, key)?.lookup(PDFName.of(key));
}

/** The dictionary itself or its nearest ancestor that has such an entry. */
export function holderOf(dict: PDFDict, key: string): PDFDict | null {
  let holder: PDFObject | undefined = dict;
  for (let level = 0; level < MAX_ANCESTORS && holder instanceof PDFDict; level++) {
    if (holder.has(PDFName.of(key))) return holder;
    holder = entryOf(holder, "Parent");
  }
  return null;
}

/** A name that holds any character. `PDFName.of` alone loses all but Latin-1, and takes "#41" for a letter. */
export function nameObject(text: string): PDFName {
  const codes = Array.from(new TextEncoder().encode(text), (byte) => byte.toString(16).toUpperCase().padStart(2, "0"));
  return PDFName.of(codes.map((code) => `#${code}`).join(""));
}

/** A string of plain characters: web addresses, dates and the like. Texts that people read go through `textString`. */
export function literalString(text: string): PDFString {
  // The object library writes such a string as it is given, so a bracket or a backslash would end it early.
  const escaped = Array.from(new TextEncoder().encode(text), (byte) => {
    const isPlain = byte >= 0x20 && byte < 0x7f && !"()\\".includes(String.fromCharCode(byte));
    return isPlain ? String.fromCharCode(byte) : `\\${byte.toString(8).padStart(3, "0")}`;
  });
  return PDFString.of(escaped.join(""));
}

/** A string of bytes that are no text: codes of a font and the like. */
export function bytesString(bytes: Uint8Array): PDFHexString {
  return PDFHexString.of(hexText(bytes));
}

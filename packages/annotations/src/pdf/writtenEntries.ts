import { isTransparent } from "@quorvel/core/geometry/colour";
import type { Colour, Point, Rect } from "@quorvel/core/geometry/geometry";
import { roundTo } from "@quorvel/core/geometry/numbers";
import { type PDFHexString, PDFName, type PDFObject, PDFString, textString } from "@quorvel/pdf/library/pdfLibrary";
import { formatPdfDate } from "../xfdf/elements/dates";

/** The entries of a new dictionary; a text stands for a name, and what is undefined is left out. */
export interface Entries {
  readonly [key: string]: EntryValue | undefined;
}

type EntryValue = string | number | boolean | PDFObject | readonly EntryValue[] | Entries;

/** Geometry to 4 decimals, far below what any printer shows. What is no number would break the file. */
export function numbers(values: readonly number[]): number[] {
  return values.map((value) => roundTo(value, 4)).map((value) => (Number.isFinite(value) ? value : 0));
}

export function rectNumbers({ x1, y1, x2, y2 }: Rect): number[] {
  return numbers([x1, y1, x2, y2]);
}

export function pointNumbers(points: readonly Point[]): number[] {
  return numbers(points.flatMap(({ x, y }) => [x, y]));
}

export function colourNumbers(colour: Colour): number[] | undefined {
  return isTransparent(colour) ? undefined : numbers([colour.r / 255, colour.g / 255, colour.b / 255]);
}

export function textValue(text: string | null): PDFHexString | undefined {
  return text ? textString(text) : undefined;
}

/** Only a picture makes the XML of a markup so long. */
const WITH_PICTURE = 20_000;

/**
 * XML as a text string. Most is plain enough for a literal one, which takes a quarter of the room. One with a picture always
 * becomes one: a single letter like the one in "Łukasz" would make its megabytes four times as many.
 */
export function xmlValue(xml: string): PDFString | PDFHexString {
  const isPlain = /^[\t\n\r -~\xa1-\xac\xae-\xff]*$/.test(xml);
  if (!isPlain && (xml.length < WITH_PICTURE || /\p{Surrogate}/u.test(xml))) return textString(xml);
  return PDFString.of(xml.replace(/[()\\]|[^ -~\xa1-\xac\xae-\xff]/gu, (char) => `&#${char.codePointAt(0)};`));
}

export function dateValue(time: number | null): PDFHexString | undefined {
  return time === null ? undefined : textString(formatPdfDate(time, 0));
}

/** A name of any characters: PDF names are bytes, by custom in UTF-8. */
export function utf8Name(text: string | null): PDFName | undefined {
  return text
    ? PDFName.of(Array.from(new TextEncoder().encode(text), (byte) => String.fromCharCode(byte)).join(""))
    : undefined;
}

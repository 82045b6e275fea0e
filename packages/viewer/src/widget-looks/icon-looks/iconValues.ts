import type { ObjectRef } from "@quorvel/pdf/files/page-readers/inheritance";
import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { isRefValue, type PdfDict, type PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";

/** The numbers of an array of exactly `count` numbers, else null. */
export function readNumberArray(objects: PdfObjects, value: PdfValue | undefined, count: number): number[] | null {
  const members = objects.array(value);
  if (members?.length !== count) return null;
  const numbers = members.map((member) => objects.number(member));
  return numbers.every((number) => number !== undefined) ? numbers : null;
}

/** The components of a colour in a widget's characteristics; null for none and for one that can't be drawn. */
export function readMkColour(objects: PdfObjects, value: PdfValue | undefined): number[] | null {
  const count = objects.array(value)?.length ?? 0;
  const components = isComponentCount(count) ? readNumberArray(objects, value, count) : null;
  return components?.every(isComponent) ? components : null;
}

/** Grey, RGB or CMYK. */
function isComponentCount(count: number): boolean {
  return count === 1 || count === 3 || count === 4;
}

export function isComponent(number: number): boolean {
  return number >= 0 && number <= 1;
}

/** The reference itself when it leads to a stream, else null. */
export function streamRefOf(objects: PdfObjects, value: PdfValue | undefined): ObjectRef | null {
  return isRefValue(value) && objects.dict(value)?.stream ? { num: value.num, gen: value.gen } : null;
}

export function formOf(objects: PdfObjects): PdfDict | undefined {
  const catalog = objects.dict(objects.trailer?.entries.get("Root"));
  return objects.dict(catalog?.entries.get("AcroForm"));
}

/** New looks can't be written into an encrypted file that stays locked. */
export function canDrawIcons(objects: PdfObjects): boolean {
  return !objects.encrypted || objects.decrypted;
}

/** The form asks its viewer to draw text and choice fields anew. */
export function needAppearancesSet(objects: PdfObjects): boolean {
  return objects.resolve(formOf(objects)?.entries.get("NeedAppearances")) === true;
}

/** Texts as PDF strings and as XML. */

import { escapeXmlValue } from "@quorvel/core/guardedXml";
import { hexText } from "@quorvel/core/hexText";
import { PDFHexString, textString } from "@quorvel/pdf/library/pdfLibrary";

/** With quotes escaped as well, so that it can stand in an attribute. */
export function xmlEscape(text: string): string {
  return escapeXmlValue(text).replaceAll("'", "&apos;");
}

/** One byte for each character where that is enough, as it is for most languages of western Europe. */
export function encodePdfText(text: string): PDFHexString {
  const codes = Array.from(text, (character) => character.codePointAt(0)!);
  const isPlain = (code: number) => (code >= 32 && code <= 126) || (code >= 161 && code <= 255 && code !== 173);
  if (!codes.every(isPlain)) return textString(text);
  return PDFHexString.of(hexText(codes));
}

const PDF_DATE = /^(?:D?:?)(\d{4})(\d\d)?(\d\d)?(\d\d)?(\d\d)?(\d\d)?(?:([Zz+-])(\d\d)?'?(\d\d)?'?)?$/;

/** A date of a PDF as XMP writes it; null for another text. */
export function pdfDateToXmp(text: string): string | null {
  const match = PDF_DATE.exec(text.trim());
  if (!match) return null;
  const [, year, month = "01", day = "01", hour = "00", minute = "00", second = "00", zone, ...offset] = match;
  const [hours = "00", minutes = "00"] = offset;
  const shift = zone === "+" || zone === "-" ? `${zone}${hours}:${minutes}` : "Z";
  return `${year}-${month}-${day}T${hour}:${minute}:${second}${shift}`;
}

/** A time as a PDF writes it. */
export function pdfDateText(time: Date): string {
  return `D:${time.toISOString().slice(0, 19).replace(/\D/g, "")}Z`;
}
